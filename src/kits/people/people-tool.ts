/*
 * Lets agents scan footage for faces, then list, name, join, part, find and forget the people in
 * it. A call is sorted by its action; those that concern footage first have their sources
 * gathered, while naming and merging work on person ids alone. Scanning runs as a job that may
 * outlast the call, and the `People` store keeps what it finds for the later actions. Person ids
 * come from scanning or listing, so one of these has to come before an action that takes an id.
 * Scan and list answer in the same form, with face pictures.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import type { PeopleSource } from "../../models/people/kept-faces.ts";
import type { PersonView } from "../../models/people/people-view.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { KitNeeds } from "../kit.ts";
import { waitMsOf } from "../media/job-arguments.ts";
import { givenFile } from "../media/media-sources.ts";
import { peopleSources } from "./people-sources.ts";
import { MANAGE_PEOPLE } from "./people-tool-schema.ts";
import { whereSeen } from "./where-seen.ts";

type Args = Record<string, unknown>;

const NAME = "manage_people";
/**
 * Both the action's word and the key of its job. The key doesn't depend on the footage, so a scan
 * asked for during another one joins that one, even when it names different files.
 */
const SCAN = "scan";
/**
 * Limits the pictures, not the people: those beyond it are still in the receipt, which then says
 * how many faces are shown.
 */
const MAX_FACES_SHOWN = 16;
/**
 * Has to agree with `maxLength` of `name` in the tool's schema.
 */
const MAX_NAME_LENGTH = 80;
const JPEG_ADDRESS = /^data:image\/jpeg;base64,/;

/** Lets agents see, name and find the people in a project's footage. */
export function peopleKit(needs: KitNeeds): LocalTool[] {
  const { people, jobs, editors } = needs;

  async function call(args: Args, ctx: ToolContext, signal: AbortSignal): Promise<ToolContent[]> {
    const project = { id: ctx.projectId };
    const { action } = args;
    // Naming, merging and cancelling return before sources are gathered, as they need no footage
    // and so no answer from the editor.
    if (action === "name") return receiptContent(await name(args, project));
    if (action === "merge") return receiptContent(await merge(args, project));
    if (action === "scan" && args.cancel === true) {
      return receiptContent(jobs.cancel(ctx, NAME, SCAN));
    }
    const sources = await peopleSources(needs, args, ctx, signal);
    switch (action) {
      case "scan":
        return scan(sources, args, ctx, signal);
      case "list":
        return list(sources, project);
      case "split":
        return receiptContent(await split(sources, args, ctx));
      case "find":
        return receiptContent(await find(sources, args, ctx, signal));
      case "forget": {
        const sigs = sources.map(({ sig }) => sig);
        // Begun but not yet awaited, so that the job can be cancelled before the stopped scan
        // comes back as an error. The wait follows below, and the answer is given once the
        // deletion is done.
        const forgotten = people.forget(project, sigs);
        jobs.cancel(ctx, NAME, SCAN); // the search that this stops hasn't failed
        await forgotten;
        const next = "The faces and names of this project are deleted from this computer.";
        return receiptContent({ ok: true, forgotten: sources.length, next });
      }
    }
    // Reached by an unknown or missing action, as each case above returns.
    throw new Error("action_needed: scan, list, name, merge, split, find or forget");
  }

  async function name(args: Args, project: { id: string }) {
    const personId = asText(args.personId).trim();
    if (!personId) throw new Error("personId_needed: take the id from manage_people list");
    // A name that isn't text is passed on as null. In the answer, null and a blank name look the
    // same: `name` is null.
    const wanted = typeof args.name === "string" ? args.name : null;
    if (!(await people.name(project, personId, wanted))) {
      throw new Error("unknown_person: take the id from manage_people list");
    }
    const given = sliceUtf16Safe(wanted?.trim() ?? "", MAX_NAME_LENGTH);
    return { ok: true, personId, name: given || null };
  }

  async function merge(args: Args, project: { id: string }) {
    // Repeats are dropped and the order kept, so ["p1", "p4", "p1"] becomes ["p1", "p4"]; with p1
    // kept, `merged` is ["p4"].
    const ids = [...new Set(asList(args.personIds).map(asText).filter(Boolean))];
    const personId = await people.merge(project, ids);
    if (personId === null) {
      throw new Error("unknown_person: pass two or more ids from manage_people list");
    }
    return { ok: true, personId, merged: ids.filter((id) => id !== personId) };
  }

  // Starts or joins the scan job and waits for it up to `waitSec`. If it isn't finished by then,
  // the answer is a running job with its count of files read, and the job goes on.
  async function scan(sources: PeopleSource[], args: Args, ctx: ToolContext, signal: AbortSignal) {
    if (sources.length === 0) {
      throw new Error(
        "no_footage: there are no videos or photos on this computer to read; import them first",
      );
    }
    const project = { id: ctx.projectId };
    const job = jobs.start(ctx, {
      kind: NAME,
      key: SCAN,
      run: async (_report, stop) => ({ people: await people.scan(project, sources, stop) }),
      progress: () => people.state(project)?.progress,
      reuse: () => false, // there may be more footage now
      // Shortens the people to their summaries, without faces, which is why the hint sends the
      // agent to list for the pictures.
      row: (receipt) => ({
        people: (receipt.people as PersonView[]).map(summaryOf),
        next: "Call manage_people list to see their faces, then name them.",
      }),
    });
    const receipt = await jobs.answer(job, waitMsOf(args.waitSec), signal);
    const state = people.state(project);
    if (!receipt) {
      const running = await jobs.running(job.id, NAME, "Still reading the footage.");
      // Before the store has a state for this project, the count falls back to 0 of the sources
      // asked for.
      const read = `${state?.done ?? 0}/${state?.total ?? sources.length}`;
      return receiptContent({ ...running, read });
    }
    const next = "Look at the faces, ask the creator who they are when it matters, then name them.";
    return listing(receipt.people as PersonView[], next, state?.failed);
  }

  async function list(sources: PeopleSource[], project: { id: string }) {
    const found = await people.list(project, sources);
    // Asked per source, so a film that the project lists twice counts twice while unread.
    const isRead = await Promise.all(sources.map(({ sig }) => people.scanned(sig)));
    const unread = isRead.filter((is) => !is).length;
    if (unread > 0) {
      return listing(
        found,
        `${unread} of the videos and photos are not read yet: run scan to include them.`,
      );
    }
    return listing(
      found,
      found.length > 0
        ? "Name the people the creator names; find gives where each one is seen."
        : "No faces found yet: run scan.",
    );
  }

  async function split(sources: PeopleSource[], args: Args, ctx: ToolContext) {
    const personId = asText(args.personId).trim();
    // `assetId` wins when both are given. Neither narrows the sources: those come from `paths` or
    // `assetIds`, or else from the whole project, and the one meant has to be among them.
    const asked = asText(args.assetId).trim() || asText(args.path).trim();
    const path = asked && (await givenFile(asked, ctx))?.path;
    // Matches by asset id or by the path that `givenFile` found. With nothing asked, no source
    // matches and the call is refused.
    const source = sources.find((one) => asked && (one.assetId === asked || one.path === path));
    if (!personId || !source) {
      throw new Error(
        "split_needs: pass personId and the assetId (or path) whose appearances are someone else",
      );
    }
    const newPersonId = await people.split({ id: ctx.projectId }, personId, source.sig);
    if (newPersonId === null) {
      throw new Error("nothing_to_split: that person is seen only there, or not there at all");
    }
    return { ok: true, from: personId, newPersonId };
  }

  async function find(sources: PeopleSource[], args: Args, ctx: ToolContext, signal: AbortSignal) {
    const asked = asText(args.person).trim();
    if (!asked) {
      throw new Error(
        "person_needed: pass a person id (p3) or a name given with manage_people name",
      );
    }
    const found = await people.list({ id: ctx.projectId }, sources);
    const isNamed = (one: PersonView) => one.name?.toLowerCase() === asked.toLowerCase();
    // An id goes before a name, so somebody named "p3" can't hide the person whose id is p3. Names
    // match whatever their case.
    const person = found.find(({ id }) => id === asked) ?? found.find(isNamed);
    if (!person) {
      const named = found.filter(({ name }) => name).map(({ id, name }) => `${id} ${name}`);
      throw new Error(
        named.length > 0
          ? `unknown_person: no one called ${asked} (named: ${named.join(", ")})`
          : `unknown_person: no one called ${asked}: nobody is named yet; use manage_people list and name`,
      );
    }
    // The timeline is an extra: if the editor can't answer, the people are still found, just
    // without their clips.
    const state = await editorCall(editors, ctx, "get_state", {}, { signal }).catch(() => null);
    const { id, name, seconds } = person;
    return {
      ok: true,
      person: { id, ...(name && { name }), seconds },
      appearances: whereSeen(person, sources, state?.data),
      note: "source is in source seconds of each asset; a face seen at 0.5 s steps, so ends are within half a second.",
    };
  }

  return [
    {
      name: NAME,
      ...MANAGE_PEOPLE,
      available: () => people.available,
      call: (args, ctx, signal) => call(asRecord(args), ctx, signal),
    },
  ];
}

/**
 * Leaves out faces and ranges to keep the receipt small. A file that isn't an asset is told by its
 * path.
 */
const summaryOf = ({ id, name, seconds, appearances }: PersonView) => ({
  id,
  ...(name && { name }),
  seconds,
  in: appearances.map(({ assetId, path }) => assetId ?? path),
});

/** What is known of people, with a picture of each of the first. */
function listing(people: PersonView[], next: string, unreadable: string[] = []): ToolContent[] {
  // A person without a face picture gets no caption either, but stays in the receipt.
  const faces = people.slice(0, MAX_FACES_SHOWN).flatMap(({ id, name, face }): ToolContent[] => {
    if (!face) return [];
    return [
      { type: "text", text: `${name ? `${id} ${name}` : id}:` },
      { type: "image", data: face.replace(JPEG_ADDRESS, ""), mimeType: "image/jpeg" },
    ];
  });
  return receiptContent(
    {
      ok: true,
      people: people.map(summaryOf),
      ...(unreadable.length > 0 && { unreadable }),
      ...(people.length > MAX_FACES_SHOWN && { facesShown: `the first ${MAX_FACES_SHOWN}` }),
      next,
    },
    faces,
  );
}
