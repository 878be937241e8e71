/*
 * Loads the page parts that the query string asks for and reports ready without waiting for them.
 */
import "./corner.ts";
import { load } from "./load.ts";

const asked = new URLSearchParams(location.search);

if (asked.get("host") === "tools") void import("./tool-host.ts");
else if (asked.has("exportPart")) void load("export");
else {
  void import("./corners.ts");
  void load("export");
  void load("captions");
}

window.tavrenDesktop.uiReady();
