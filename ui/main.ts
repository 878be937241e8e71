import "./corner.ts";

const asked = new URLSearchParams(location.search);

/** The larger parts of the page come by themselves. */
function load(name: string) {
  const script = Object.assign(document.createElement("script"), { type: "module" });
  script.src = `/${name}.js`;
  document.head.append(script);
}

if (asked.get("host") === "tools") void import("./tool-host.ts");
else if (asked.has("exportPart")) load("export");
else {
  void import("./corners.ts");
  load("export");
  load("captions");
}

window.tavrenDesktop.uiReady();
