import "./projects.ts";
import "./media-panel.ts";
import "./documents.ts";
import "./media.ts";
import "./looks.ts";
import "./system.ts";

window.tavrenDesktop.uiReady();
