import "./system.ts";

window.tavrenDesktop.uiReady();
