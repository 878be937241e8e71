import "../tests/own-home.ts"; // first: many read where the application keeps its things as they load
import { readdir } from "node:fs/promises";

const files = await readdir(import.meta.dirname);
const names = files
  .filter((file) => file.endsWith(".ts") && file !== "run.ts")
  .map((file) => file.slice(0, -".ts".length));

const name = process.argv[2];
if (name && names.includes(name)) {
  const { default: measure } = await import(`./${name}.ts`);
  for (const line of await measure()) console.log(line);
  process.exit(); // what was started for it, as a screen, ends with this process
} else {
  console.log(`npm run bench NAME, where NAME is one of: ${names.join(", ")}`);
  if (name) process.exitCode = 1;
}
