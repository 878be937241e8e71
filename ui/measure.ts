import { corner, onSubmit } from "./corner.ts";

const studio = window.tavrenDesktop;
const TICKET = "ui-measure";

const measures = {
  cuts: (sig: string) => studio.measure.cuts(sig, TICKET),
  speech: (sig: string) => studio.measure.speech(sig, undefined, TICKET),
  loudness: (sig: string) => studio.soundScan(sig, ["loudness", "level"], TICKET),
};

const section = corner(
  "Measure",
  `<form><select name="measure" class="wide" aria-label="What to find">
     <option value="cuts">Where it cuts</option>
     <option value="speech">Where somebody speaks</option>
     <option value="loudness">How loud it is</option></select>
   <button value="measure">Pick a film and measure</button>
   <button value="stop" class="quiet">Stop</button></form>`,
);

onSubmit(section, async (what, button) => {
  if (button === "stop") {
    await studio.cancelScan(TICKET);
    return "Stopped.";
  }
  const [film] = await studio.pickLocalMedia({ kinds: ["video", "audio"] });
  if (!film) return "No film was picked.";
  const found = await measures[what as keyof typeof measures](film.contentSig);
  return found === null ? "Stopped." : `${film.name}: ${JSON.stringify(found)}`;
});
