/** A lane that answers pages: a process of its own, so that frames don't pass the main process. */
export type LaneName = "models" | "frames";
/** What a lane is asked. */
export type LaneRequest = { kind: string } & Record<string, unknown>;

/** The page's end of the way to a lane. */
export type LanePort = {
  postMessage(message: unknown): void;
  onmessage: ((event: { data: unknown }) => void) | null;
  onclose: (() => void) | null;
  close(): void;
};

type Answer = { id: number; result?: unknown; error?: string };
type Waiting = PromiseWithResolvers<unknown> & { request: LaneRequest; again: boolean };
type OpenLane = { port: LanePort; waiting: Map<number, Waiting> };

type Needs = {
  /** Has the main process send a port to the lane. */
  connect(lane: LaneName): Promise<unknown>;
  onPort(listener: (lane: LaneName, port: LanePort) => void): () => void;
  /** Hears of lanes that ended; `again` when they did so because nobody asked them anything. */
  onLost(listener: (lane: LaneName, again: boolean) => void): unknown;
};

/** How long the news of a lane's end may come after that of its port. */
const NEWS_MS = 2000;

/** Gives the function that asks a lane, which is opened with the first request. */
export function createLanes({ connect, onPort, onLost }: Needs) {
  const lanes = new Map<LaneName, Promise<OpenLane>>();
  /** Those whose port has come. */
  const ready = new Map<LaneName, OpenLane>();
  let lastId = 0;

  function open(name: LaneName): Promise<OpenLane> {
    const opening = Promise.withResolvers<OpenLane>();
    lanes.set(name, opening.promise);
    const stop = onPort((from, port) => {
      if (from !== name) return;
      stop();
      const waiting: OpenLane["waiting"] = new Map();
      port.onmessage = ({ data }) => {
        const { id, result, error } = data as Answer;
        const request = waiting.get(id);
        waiting.delete(id);
        if (error === undefined) request?.resolve(result);
        else request?.reject(new Error(error));
      };
      const lane = { port, waiting };
      ready.set(name, lane);
      // The way to a lane can also break off while the lane goes on.
      port.onclose = () => {
        setTimeout(() => {
          if (ready.get(name) === lane) leave(name, true);
        }, NEWS_MS);
      };
      opening.resolve(lane);
    });
    connect(name).catch((error) => {
      stop();
      if (lanes.get(name) === opening.promise && !ready.has(name)) lanes.delete(name);
      opening.reject(error);
    });
    return opening.promise;
  }

  async function ask(name: LaneName, request: LaneRequest, again: boolean): Promise<unknown> {
    const { port, waiting } = await (lanes.get(name) ?? open(name));
    const id = ++lastId;
    const answer = Promise.withResolvers<unknown>();
    waiting.set(id, { ...answer, request, again });
    try {
      port.postMessage({ ...request, id });
    } catch (error) {
      waiting.delete(id);
      throw error;
    }
    return answer.promise;
  }

  function leave(name: LaneName, again: boolean) {
    const lane = ready.get(name);
    if (!lane) return; // its port is still to come, and leads to the process that follows
    ready.delete(name);
    lanes.delete(name);
    const left = [...lane.waiting.values()];
    lane.waiting.clear();
    lane.port.close();
    for (const { request, resolve, reject, ...waiting } of left) {
      if (again && waiting.again) resolve(ask(name, request, false));
      else reject(new Error("the model process ended"));
    }
  }
  onLost(leave);

  return (lane: LaneName, request: LaneRequest) => ask(lane, request, true);
}
