import "./projects.ts";
import "./media.ts";
import "./system.ts";

window.tavrenDesktop.uiReady();
