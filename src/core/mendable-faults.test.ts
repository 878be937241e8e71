import { otherSystem } from "../../tests/other-system.ts";
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { test } from "node:test";
import { faultForCreator, inCreatorsLanguage } from "./mendable-faults.ts";
import { appLanguage } from "./settings.ts";

test("who has kept a folder private on a Mac reads in their language where to allow it", () => {
  appLanguage().choose("es");
  using _ = otherSystem("darwin");
  const refused = { code: "EPERM", syscall: "scandir", path: "/Users/ann/Desktop" };
  const fault = Object.assign(new Error("EPERM: operation not permitted, scandir"), refused);
  const { message } = inCreatorsLanguage(fault) as Error;
  assert.match(message, /^Este Mac .*Archivos y carpetas.* \("\/Users\/ann\/Desktop"\)$/);
});

test("who exports more than a disk takes reads why in their language, and in English its words", () => {
  const fault = new Error("encoding failed (251): Error writing trailer: File too large");
  appLanguage().choose("es");
  const { message } = inCreatorsLanguage(fault) as Error;
  assert.match(message, /^no se pudo .*FAT32.*File too large\)$/i);
  appLanguage().choose("en");
  assert.equal(inCreatorsLanguage(fault), fault);
});

test("what the site refuses is told with what the creator can do about it", () => {
  appLanguage().choose("es");
  assert.match(
    faultForCreator('upstream 401: {"error":"signed_out"}'),
    /^Para esto necesitas .*\(upstream/,
  );
  assert.match(faultForCreator("upstream 502: <html>"), /^No hay conexión .*\(upstream/);
});
