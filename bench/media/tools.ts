/*
 * Sets up the media tools of agents with small models written on the spot. `startFullLane` writes
 * the graphs below one folder and starts a lane on them; `mediaTools` then builds the stores, the
 * models' front ends and the kits around such a lane. Files that the tools keep and their scratch
 * work have fixed names below the folder passed to `mediaTools`. Two calls with the same folder
 * therefore share files, and different folders keep them apart, even on one lane.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beatKit } from "../../src/kits/beats/beat-tool.ts";
import { bodyKit } from "../../src/kits/bodies/body-tool.ts";
import { FootageSpeech } from "../../src/kits/footage/footage-speech.ts";
import { footageTools } from "../../src/kits/footage/footage-tools.ts";
import { peopleKit } from "../../src/kits/people/people-tool.ts";
import { separationKit } from "../../src/kits/separation/separation-tools.ts";
import { soundKit } from "../../src/kits/sound/sound-tools.ts";
import { qualityKit } from "../../src/kits/vision/improve-video.ts";
import { visionKit } from "../../src/kits/vision/vision-tools.ts";
import { Bodies } from "../../src/models/bodies/bodies.ts";
import { faceJpeg } from "../../src/models/people/face-jpeg.ts";
import { People } from "../../src/models/people/people.ts";
import { separationsBy } from "../../src/models/separations/start-separations.ts";
import { scratchFolder } from "../../src/platform/files/scratch-folder.ts";
import { registerPaths } from "../../src/render/public-media.ts";
import { Beats } from "../../src/storage/media/beats.ts";
import { MediaStore } from "../../src/storage/media/media-keep.ts";
import { LocalMediaRegistry } from "../../src/storage/media/media-registry.ts";
import { writeBodyGraphs } from "../../tests/body-graphs.ts";
import { writeBoxGraphs } from "../../tests/box-graphs.ts";
import { writeFaceGraphs } from "../../tests/face-graphs.ts";
import { writeFrameSearchGraphs } from "../../tests/frame-search-graphs.ts";
import { callTool, kitNeeds, landingIn, toolContext } from "../../tests/kit-needs.ts";
import { startLane } from "../../tests/lanes.ts";
import { writeObjectGraphs } from "../../tests/object-graphs.ts";
import { writePersonGraph } from "../../tests/person-graph.ts";
import { writePortraitGraphs } from "../../tests/portrait-graphs.ts";
import { writeQualityGraphs } from "../../tests/quality-graphs.ts";
import {
  writeBeatGraph,
  writeDenoiseGraphs,
  writeSeparationGraph,
} from "../../tests/sound-graphs.ts";
import { installSpeechPrograms } from "../../tests/speech-programs.ts";

/** A lane that has a small model for everything. Masks of things that were followed go to `mattesDir`. */
export async function startFullLane(folder: string) {
  // Every graph gets a fixed name below `folder`, so two lanes that should not share files need
  // different folders.
  const at = (name: string) => join(folder, name);
  mkdirSync(at("b16"), { recursive: true });
  await writePersonGraph(at("people.onnx"));
  await writeSeparationGraph(at("voice.onnx"), [46]);
  await writeSeparationGraph(at("stems.onnx"), [20, 40, 60, 80, 200, 2048]);
  await writeBeatGraph(at("beat.onnx"));
  // The writers that are spread here return lane options themselves, while the others return a
  // folder or are named by path. All of them are awaited before the lane starts, so it finds every
  // file complete.
  return startLane({
    ...(await writeFaceGraphs(at("faces"))),
    ...(await writePortraitGraphs(at("portrait"))),
    ...(await writeQualityGraphs(at("quality"))),
    ...(await writeFrameSearchGraphs(at("b16"))),
    objectDir: await writeObjectGraphs(at("edgetam")),
    boxDir: await writeBoxGraphs(at("nanotrack")),
    bodyDir: await writeBodyGraphs(at("pose")),
    mattesDir: at("mattes"),
    personModel: at("people.onnx"),
    separationModel: at("voice.onnx"),
    stemsModel: at("stems.onnx"),
    beatModel: at("beat.onnx"),
    denoiseDir: await writeDenoiseGraphs(at("dfn3"), 0),
  });
}
/**
 * Taken from the function itself, so the type follows whatever `startLane` returns.
 */
type Lane = Awaited<ReturnType<typeof startFullLane>>;

/** The tools that agents have for media, with all that a studio finds out in one folder. */
export function mediaTools(folder: string, lane: Lane) {
  const own = (name: string) => join(folder, name);
  // With `recursive`, folders that are already there are no error, so tools can be built a second
  // time over the same folder.
  for (const made of ["scratch", "project"]) mkdirSync(own(made), { recursive: true });
  const registry = new LocalMediaRegistry(own("local-media.json"));
  const store = new MediaStore(own("keep"));
  // Shared by people, bodies and beats: their models count as available at any time, and what they
  // log is dropped.
  const always = { available: () => true, log() {} };
  const { needs } = kitNeeds({
    lanes: { models: lane, frames: lane, video: lane },
    separations: separationsBy(lane, store),
    people: new People({
      ...always,
      // No signature leads to a path here, so people can't find a film again by its signature
      // alone.
      pathForSig: async () => null,
      // Wrapped in a function so that `scanFaces` is called on the lane and keeps its `this`; the
      // scans below do the same.
      scan: (path, still, progress, signal) => lane.scanFaces(path, still, progress, signal),
      facesDir: own("faces"),
      peopleFile: async () => own("people.json"),
      jpeg: faceJpeg,
    }),
    bodies: new Bodies({
      ...always,
      scan: (path, job, progress, signal) => lane.scanBody(path, job, progress, signal),
      dir: own("body"),
    }),
    beats: new Beats({
      ...always,
      run: (path, progress, signal) => lane.trackBeats(path, progress, signal),
      dir: own("beats"),
    }),
    registerMedia: (paths) => registerPaths(registry, paths),
    // Kits and speech put their scratch folders below the same place, which is what lets `left`
    // see the work of both.
    scratch: (kit, name) => scratchFolder(kit, name, own("scratch")),
    ...landingIn(own("project")),
  });
  // The speech models are two files that hold nothing but their own names, "model" and "vad". They
  // have to exist before speech is asked for them.
  for (const model of ["model", "vad"]) writeFileSync(own(model), model);
  const speech = new FootageSpeech({
    ffmpeg: () => "ffmpeg",
    // The programs are installed when speech asks for them, not when the tools are built.
    programs: () => installSpeechPrograms(own("programs")),
    models: () => ({ model: own("model"), vad: own("vad") }),
    dir: own("transcripts"),
    scratch: () => scratchFolder("speech", "heard", own("scratch")),
  });
  // Each kit turns the same needs into a list of tools. The footage tools stand apart because they
  // also take `speech`.
  const kits = [visionKit, qualityKit, soundKit, separationKit, beatKit, bodyKit, peopleKit];
  const tools = [...kits.flatMap((kit) => kit(needs)), ...footageTools(needs, speech)];
  const ctx = toolContext({ workspace: folder });
  // `call` looks a tool up by name among all kits, with one context for every call. `left` reads
  // the scratch folder two levels down: for `speech/a` and `sound/b` it gives `a` and `b`, and an
  // empty folder of a kit adds nothing. A name there means that some work did not clear up after
  // itself.
  return {
    call: (name: string, args: object) => callTool(tools, name, args, { ctx }),
    /** What no work needs any more. */
    left: () =>
      readdirSync(own("scratch")).flatMap((kit) => readdirSync(join(own("scratch"), kit))),
  };
}
