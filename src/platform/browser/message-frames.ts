/**
 * Cuts the debugger's messages out of what comes through a pipe: each is ended by a NUL byte. One that
 * stands in several chunks becomes text only when it is whole.
 */
export function cutMessages(receive: (text: string) => void): (chunk: Buffer) => void {
  let begun: Buffer[] = [];
  return (chunk) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      const whole = begun.length > 0 ? Buffer.concat([...begun, last]) : last;
      begun = [];
      start = end + 1;
      if (whole.length > 0) receive(whole.toString());
    }
    if (start < chunk.length) begun.push(chunk.subarray(start));
  };
}

export const asFrame = (message: object) => `${JSON.stringify(message)}\0`;
