/*
 * Carries calls between the page and the bridge over one port. A call goes out as an event on that
 * port, which listeners hear before dispatch returns, so an answer may be there at once; otherwise
 * the caller gets a promise, kept in `callers` until a message settles it. Functions cross as
 * numbers, and each side is told when a number may be forgotten. Large byte arrays travel in lent
 * audio buffers, which are given back once their call is answered.
 */
import type { Answer, Argument, BridgeMessage, Crossing, Member, PageEvent } from "./crossing.ts";
import { giveBack, isLarge, lend } from "./lent-memory.ts";

/** The name of the event by which the bridge hands over its port, unknown to any page script. */
declare const handover: string;

/**
 * Runs in the page's own world before any of its scripts, and makes there the object that the
 * bridge exposes. It keeps the built-ins it needs, since the page may change them later.
 */
(() => {
  const { defineProperty, freeze, fromEntries } = Object;
  const { Promise, CustomEvent, Error, FinalizationRegistry, OfflineAudioCompletionEvent } = window;
  type AnyFunction = (...args: unknown[]) => unknown;
  type Caller = { resolve(value: unknown): void; reject(error: Error): void; lent: AudioBuffer[] };

  document.addEventListener(
    handover,
    (event) => {
      const { ports, data } = event as MessageEvent<{ name: string; api: Member }>;
      const port = ports[0] as MessagePort;
      const dispatch = port.dispatchEvent.bind(port);
      // Without a prototype, looking up an unknown number can't find something the page has put on
      // Object.prototype.
      const callers: Record<number, Caller> = { __proto__: null } as never;
      const functions: Record<number, AnyFunction> = { __proto__: null } as never;
      // Calls and functions share this count, so a number is never used twice.
      let lastId = 0;
      let given: Answer | undefined;

      const tell = (detail: PageEvent) => dispatch(new CustomEvent("page", { detail }));
      const unused = new FinalizationRegistry((forget: number) => tell({ forget }));
      const forget = unused.register.bind(unused);

      /** The answer to a call, unless it comes later. */
      function ask(call: PageEvent): Answer | undefined {
        const outer = given; // a function of the page may call from within another call
        given = undefined;
        tell(call);
        const own = given;
        given = outer;
        return own;
      }

      function cross(value: unknown, lent: AudioBuffer[]): Argument {
        if (isLarge(value)) {
          const renderedBuffer = lend(value);
          // Set by index, since the page may have replaced Array.prototype.push.
          lent[lent.length] = renderedBuffer;
          dispatch(new OfflineAudioCompletionEvent("lent", { renderedBuffer }));
          // The exact length must go along, as a buffer holds whole samples of four bytes: 262145
          // bytes take 65537 samples, which is 262148 bytes.
          return { lentBytes: value.length };
        }
        if (typeof value !== "function") return { value };
        functions[++lastId] = value as AnyFunction;
        return { function: lastId };
      }

      function arrive(crossing: Crossing): unknown {
        if (!("function" in crossing)) return crossing.value;
        const made = caller(crossing.function);
        // Once the page has dropped the function and it is collected, the bridge hears its number.
        forget(made, crossing.function);
        return made;
      }

      const caller =
        (call: number) =>
        (...values: unknown[]) => {
          const as = ++lastId;
          const args: Argument[] = [];
          const lent: AudioBuffer[] = [];
          for (let at = 0; at < values.length; at++) args[at] = cross(values[at], lent);
          // The entry in `callers` must exist before the call goes out, as it may be settled
          // during the dispatch.
          const promise = new Promise((resolve, reject) => {
            callers[as] = { resolve, reject, lent };
          });
          const answer = ask({ call, as, args });
          if (!answer) return promise;
          delete callers[as];
          for (const buffer of lent) giveBack(buffer);
          if ("thrown" in answer) throw new Error(answer.thrown);
          return arrive(answer);
        };

      function build(member: Member): unknown {
        if ("value" in member) return member.value;
        // Not registered for forgetting, unlike functions that arrive later: these belong to the
        // exposed object.
        if ("function" in member) return caller(member.function);
        return fromEntries(member.record.map(([name, inner]) => [name, build(inner)]));
      }

      port.addEventListener("answer", (event) => {
        given = (event as CustomEvent<Answer>).detail;
      });
      async function hear(message: BridgeMessage) {
        if ("settled" in message) {
          const waiting = callers[message.settled];
          // Removed before it is settled, so a second message for the same call finds nothing and
          // does nothing.
          delete callers[message.settled];
          for (const buffer of waiting?.lent ?? []) giveBack(buffer);
          if (message.result) waiting?.resolve(arrive(message.result));
          else waiting?.reject(new Error(message.error));
        } else if ("forget" in message) {
          delete functions[message.forget];
        } else {
          try {
            // Awaiting takes plain values and promises alike. A number already forgotten is
            // answered with undefined.
            const value = await functions[message.invoke]?.(...message.args);
            tell({ answered: message.as, value });
          } catch (error) {
            tell({
              answered: message.as,
              error: error instanceof Error ? error.message : `${error}`,
            });
            throw error; // the page's own fault, shown in its console
          }
        }
      }
      port.addEventListener("message", ({ data }: MessageEvent<BridgeMessage>) => hear(data));
      port.addEventListener("bridge", (event) => {
        const { detail } = event as CustomEvent<BridgeMessage | null>;
        // The bridge's dispatchEvent then returns false.
        if (detail) hear(detail);
        else event.preventDefault(); // it could not be copied, which the bridge must know
      });
      // A port holds its messages back until started, and addEventListener, unlike onmessage,
      // doesn't start it.
      port.start();
      // Neither writable nor configurable by default, so page scripts can't replace or delete the
      // property.
      defineProperty(window, data.name, {
        value: freeze(build(data.api)),
        enumerable: true,
      });
    },
    { once: true },
  );
})();
