export type Way = [x: number, y: number];
/** An upright left hand in shares of the picture, with some of its fingers stretched out. */
export function hand(
  fingers: string,
  { at = [0.5, 0.5] as Way, turn = 0, size = 0.1 } = {},
): Float32Array {
  const places: Way[] = [[0, 0]];
  const joints = (from: Way, [x, y]: Way, isOut: boolean) => {
    const reach = isOut ? [0, 0.4, 0.7, 1] : [0, 0.4, 0.2, 0];
    places.push(...reach.map((far): Way => [from[0] + far * x, from[1] + far * y]));
  };
  const up = fingers.includes("up") ? -1 : 1;
  if (/up|down/.test(fingers)) joints([0.1, -0.4 + 0.2 * up], [0, 0.9 * up], true);
  else joints([0.2, -0.3], [0.9, -0.5], fingers.includes("thumb"));
  for (const [at, name] of ["index", "middle", "ring", "pinky"].entries()) {
    joints([0.3 - 0.2 * at, -1], [0, -0.9], fingers.includes(name));
  }
  const angle = (turn * Math.PI) / 180;
  const turned = places.flatMap(([x, y]) => [
    at[0] + size * (x * Math.cos(angle) - y * Math.sin(angle)),
    at[1] + size * (x * Math.sin(angle) + y * Math.cos(angle)),
  ]);
  return Float32Array.from(turned);
}

/** A body that stands upright, with its wrists where the test says. */
export function pose(left: Way, right: Way, visible = 1): Float32Array {
  const points = new Float32Array(99).fill(1);
  const put = (point: number, [x, y]: Way, seen = 1) => points.set([x, y, seen], 3 * point);
  put(0, [0.5, 0.2]);
  put(11, [0.6, 0.4]);
  put(12, [0.4, 0.4]);
  put(15, left, visible);
  put(16, right, visible);
  return points;
}
