import "./projects.ts";
import "./media-panel.ts";
import "./documents.ts";
import "./agents.ts";
import "./media.ts";
import "./looks.ts";
import "./measure.ts";
import "./sound.ts";
import "./models.ts";
import "./notices.ts";
import "./system.ts";

window.tavrenDesktop.uiReady();
