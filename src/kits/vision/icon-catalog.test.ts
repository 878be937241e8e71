/*
 * Runs the icon lookup against the installed icon sets, and against a small made-up set whose
 * first read fails, to check the order of suggestions and the second read.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { iconCatalog, lookupIcons } from "./icon-catalog.ts";

test("icons are found by name, and what isn't there comes back with its like", async () => {
  // The blank name gives neither an icon nor a miss, the number is read as text, and "constructor"
  // must miss although plain objects inherit a member of that name.
  const { icons, misses } = await lookupIcons([
    " Camera ",
    "activity-square",
    "",
    404,
    "constructor",
  ]);
  assert.deepEqual(
    icons.map(({ name }) => name),
    ["camera", "square-activity"],
  );
  assert.match(icons[0]?.svg ?? "", /^<svg xmlns=.* viewBox="0 0 24 24" width="1em" .*<path /);
  assert.deepEqual(
    misses.map(({ name }) => name),
    ["404", "constructor"],
  );
  const brands = await lookupIcons(["youtube"], "brand");
  assert.equal(brands.icons.length, 1);
});

test("the closest names come first, and a set that couldn't be read is read again", async () => {
  const names = ["move-right", "arrow-up", "circle-arrow-right", "arrow-right", "camera"];
  let isReadable = false;
  const lookup = iconCatalog(async () => {
    if (!isReadable) throw new Error("the disk is away");
    return { icons: Object.fromEntries(names.map((name) => [name, { body: "" }])) };
  });
  await assert.rejects(lookup(["camera"]), /the disk is away/);
  isReadable = true;
  const { misses } = await lookup(["Arrow Right!", "?!"]);
  // The scores are 100 - 11 = 89, 60 - 18 = 42, 10 - 0.8 = 9.2 and 10 - 1 = 9; "camera" scores 0
  // and is left out.
  assert.deepEqual(misses, [
    {
      name: "arrow right!",
      suggestions: ["arrow-right", "circle-arrow-right", "arrow-up", "move-right"],
    },
    { name: "?!", suggestions: [] },
  ]);
});
