/// <reference lib="esnext.float16" />
import { floats, type Graph, integers, type Shape } from "./graphs.ts";

/**
 * The tensor type of 16-bit floats. Type 0 is 32-bit floats, and higher numbers are kinds that do
 * not become float constants here.
 */
const HALF = 1;
const EMPTY = new Uint8Array();

/**
 * Turns a published TFLite model into a graph for `writeGraph`. Such a file is a tree of tables, in
 * which each field is found through a list of places. Pictures keep their channels last; the nodes
 * that need them first turn them there and back.
 */
export function readTflite(file: Uint8Array): Graph {
  const model = new Tables(file);
  const root = model.root();
  // A code may stand in an old one-byte field or in a later 32-bit one. A missing field reads as
  // 0, so the larger of the two is the one that was filled in.
  const operations = model.tables(root, 1).map((code) => {
    return Math.max(model.int8(code, 0), model.int32(code, 3));
  });
  const buffers = model.tables(root, 4);
  const [subgraph = 0] = model.tables(root, 2);
  const tensors = model.tables(subgraph, 0).map((tensor) => ({
    name: model.text(tensor, 3),
    shape: model.int32s(tensor, 0),
    type: model.int8(tensor, 1),
    // Read on demand, since a tensor names its data by an index into `buffers`. Tensors that are
    // computed while the model runs have an empty buffer.
    bytes: () => model.bytes(buffers[model.int32(tensor, 2)] as number, 0),
  }));
  type Tensor = (typeof tensors)[number];

  const constants: NonNullable<Graph["constants"]> = {};
  const nodes: Graph["nodes"] = [];
  // Each call adds a node, so the node count in the name keeps two turns of the same tensor apart:
  // `x` turned as the sixth node becomes `x_0312_5`.
  const turned = (name: string, perm: number[]) => {
    const to = `${name}_${perm.join("")}_${nodes.length}`;
    nodes.push(["Transpose", [name], [to], { perm }]);
    return to;
  };
  const channelsFirst = (name: string) => turned(name, [0, 3, 1, 2]);
  const constant = (value: NonNullable<Graph["constants"]>[string]) => {
    const name = `c${Object.keys(constants).length}`;
    constants[name] = value;
    return name;
  };
  // The copy matters twice: `bytes` gives a view whose `buffer` is the whole file, and an
  // Int32Array must start at a multiple of 4, which a place in the file need not be.
  const numbers = (tensor: Tensor) => new Int32Array(new Uint8Array(tensor.bytes()).buffer);

  // Stored floats become constants under their tensor's own name, so nodes can refer to them like
  // any other input. Integer tensors are passed over here; the operations that need their values
  // read them through `numbers`.
  for (const { name, shape, type, bytes } of tensors) {
    const raw = new Uint8Array(bytes()).buffer;
    if (raw.byteLength === 0 || type > HALF) continue;
    constants[name] = floats(shape, type === HALF ? new Float16Array(raw) : new Float32Array(raw));
  }

  for (const operator of model.tables(subgraph, 3)) {
    const operation = operations[model.int32(operator, 0)];
    const inputs = model.int32s(operator, 1).map((at) => tensors[at] as Tensor);
    const [output] = model.int32s(operator, 2).map((at) => tensors[at] as Tensor);
    const [input, second, third] = inputs;
    if (!input || !output) throw new Error("an operation without input or output");
    const names = inputs.map(({ name }) => name);
    const options = model.table(operator, 4);
    const byte = (field: number) => model.int8(options, field);
    // An operation may carry an activation of its own, which becomes a Clip after it: 1 cuts off
    // below 0, other nonzero values keep 0 to 6. The last node must bear the tensor's own name,
    // because later operations look for it there.
    const put = (type: string, from: string[], attributes = {}, activation = 0) => {
      if (activation === 0) return nodes.push([type, from, [output.name], attributes]);
      const plain = `${output.name}_plain`;
      const limits = activation === 1 ? [0] : [0, 6];
      const bounds = limits.map((limit) => constant(floats([], [limit])));
      nodes.push([type, from, [plain], attributes]);
      return nodes.push(["Clip", [plain, ...bounds], [output.name]]);
    };
    /** A node that works on pictures with their channels first. */
    const picture = (type: string, more: string[], attributes: object, activation = 0) => {
      // For a picture of [1, 128, 96, 3] the node sees [1, 3, 128, 96], and the result is turned
      // back before anyone else reads it. The activation comes after that, which changes nothing,
      // as it treats each value alone.
      const first = `${output.name}_first`;
      nodes.push([type, [channelsFirst(input.name), ...more], [first], { ...attributes }]);
      put("Transpose", [first], { perm: [0, 2, 3, 1] }, activation);
    };
    const padding = () => ({ auto_pad: byte(0) === 1 ? "VALID" : "SAME_UPPER" });
    // The file lists width before height, while the graph wants height first.
    const strides = () => [model.int32(options, 2), model.int32(options, 1)];

    switch (operation) {
      case 0:
        put("Add", names);
        break;
      case 2:
        put("Concat", names, { axis: model.int32(options, 0) });
        break;
      case 3: {
        // Weights lie as [out, height, width, in] and are needed as [out, in, height, width].
        const weights = turned(second?.name ?? "", [0, 3, 1, 2]);
        const more = [weights, third?.name ?? ""];
        picture("Conv", more, { ...padding(), strides: strides() }, byte(3));
        break;
      }
      case 4: {
        // Depthwise weights lie as [1, height, width, channels]. With one group per input channel
        // they must be [channels, 1, height, width], so [1, 3, 3, 32] becomes [32, 1, 3, 3].
        const weights = turned(second?.name ?? "", [3, 0, 1, 2]);
        const attributes = { ...padding(), strides: strides(), group: input.shape[3] };
        picture("Conv", [weights, third?.name ?? ""], attributes, byte(4));
        break;
      }
      case 6: // half floats, which the constants are already turned from
        put("Identity", names);
        break;
      case 9:
        // The weights are stored as [out, in], so they must be transposed for an input of [batch,
        // in] to be multiplied by them.
        put("Gemm", names, { transB: 1 });
        break;
      case 14:
        put("Sigmoid", names);
        break;
      case 17: {
        // Height first again, so the later field is read before the earlier one.
        const kernel_shape = [model.int32(options, 4), model.int32(options, 3)];
        picture("MaxPool", [], { ...padding(), strides: strides(), kernel_shape });
        break;
      }
      case 19:
        put("Relu", names);
        break;
      case 22:
        // The new shape comes from the output tensor, and a second input that repeats it is
        // ignored.
        put("Reshape", [input.name, constant(integers(...output.shape))]);
        break;
      case 23: {
        // The sizes follow the channels-first order that `picture` gives the node, though the
        // output's shape is channels last.
        const [, height = 0, width = 0, channels = 0] = output.shape;
        const sizes = constant(integers(1, channels, height, width));
        picture("Resize", ["", "", sizes], { mode: "linear" });
        break;
      }
      case 34: {
        const pairs = numbers(second as Tensor);
        // The file pairs the padding before and after each axis; the graph wants all the befores,
        // then all the afters. So 0,0, 0,1, 0,1, 0,0 becomes 0,0,0,0, 0,1,1,0.
        const ends = [0, 1].flatMap((end) => [...pairs].filter((_, at) => at % 2 === end));
        put("Pad", [input.name, constant(integers(...ends))]);
        break;
      }
      case 40:
        put("ReduceMean", [input.name, constant(integers(...numbers(second as Tensor)))], {
          keepdims: 0,
        });
        break;
      case 54:
        put("PRelu", names);
        break;
      default:
        throw new Error(`operation ${operation} is not known here`);
    }
  }

  const shapes = (field: number) => {
    const named = model.int32s(subgraph, field).map((at) => tensors[at] as Tensor);
    return Object.fromEntries(
      named.map(({ name, shape }): [string, Shape] => [name, ["float32", ...shape]]),
    );
  };
  return { inputs: shapes(1), outputs: shapes(2), constants, nodes };
}

/** The tables of such a file, by where they lie. What a table leaves out is 0 or empty. */
class Tables {
  #file: Uint8Array;
  #view: DataView;

  constructor(file: Uint8Array) {
    // The bytes may be a view into a larger buffer, so the DataView takes the same offset and
    // length. Places then mean the same in both.
    this.#file = file;
    this.#view = new DataView(file.buffer, file.byteOffset, file.byteLength);
  }

  root = () => this.#target(0);
  int8 = (table: number, field: number) => {
    const at = this.#field(table, field);
    return at ? this.#view.getInt8(at) : 0;
  };
  int32 = (table: number, field: number) => {
    const at = this.#field(table, field);
    return at ? this.#view.getInt32(at, true) : 0;
  };
  /**
   * 0 stands for a table that is not there. `#field` answers 0 for it in turn, so chained reads
   * end in defaults without a check at each step.
   */
  table = (table: number, field: number) => {
    const at = this.#field(table, field);
    return at ? this.#target(at) : 0;
  };
  tables = (table: number, field: number) =>
    this.#places(table, field, 4).map((at) => this.#target(at));
  int32s = (table: number, field: number) =>
    this.#places(table, field, 4).map((at) => this.#view.getInt32(at, true));
  text = (table: number, field: number) => Buffer.from(this.bytes(table, field)).toString();
  /**
   * A list starts with its length in four bytes. The result shares memory with the file and is not
   * a copy.
   */
  bytes(table: number, field: number): Uint8Array {
    const list = this.table(table, field);
    return list
      ? this.#file.subarray(list + 4, list + 4 + this.#view.getUint32(list, true))
      : EMPTY;
  }

  /**
   * References are distances from the place where they are written, not from the start of the
   * file.
   */
  #target = (at: number) => at + this.#view.getUint32(at, true);

  /**
   * A table begins with the distance back to its list of places. That list opens with its own size
   * and the table's, two bytes each, so field 3 is looked up at 10. A list of 10 bytes ends before
   * it, which means the field was left out, as does an entry of 0.
   */
  #field(table: number, field: number): number {
    if (!table) return 0;
    const places = table - this.#view.getInt32(table, true);
    const at = 4 + 2 * field;
    if (at >= this.#view.getUint16(places, true)) return 0;
    const place = this.#view.getUint16(places + at, true);
    return place ? table + place : 0;
  }

  #places(table: number, field: number, size: number): number[] {
    const list = this.table(table, field);
    const length = list ? this.#view.getUint32(list, true) : 0;
    return Array.from({ length }, (_, at) => list + 4 + at * size);
  }
}
