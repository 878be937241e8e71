import { Worker } from "node:worker_threads";

/** A thread that answers everything it is asked, in that order. */
export class AnsweringThread<Asked, Answer> implements AsyncDisposable {
  #thread: Worker;
  #waiting: PromiseWithResolvers<Answer>[] = [];
  #fault: Error | null = null;

  constructor(script: URL) {
    this.#thread = new Worker(script);
    const fail = (error: Error) => {
      this.#fault ??= error;
      for (const { reject } of this.#waiting.splice(0)) reject(error);
    };
    this.#thread.on("error", fail);
    this.#thread.on("exit", () => fail(new Error("the thread has ended")));
    this.#thread.on("message", (answer: Answer) => this.#waiting.shift()?.resolve(answer));
  }

  /** What is `moved` belongs to the thread from now on. */
  ask(asked: Asked, moved: ArrayBuffer[] = []): Promise<Answer> {
    const answer = Promise.withResolvers<Answer>();
    answer.promise.catch(() => {}); // it may be waited for later
    if (this.#fault) answer.reject(this.#fault);
    this.#waiting.push(answer);
    this.#thread.postMessage(asked, moved);
    return answer.promise;
  }

  async [Symbol.asyncDispose]() {
    await this.#thread.terminate();
  }
}
