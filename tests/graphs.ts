/*
 * Writes small ONNX models from a plain description: named inputs and outputs, constants and a
 * list of nodes. writeGraph turns each part into its protobuf message and stores the bytes of the
 * whole. Names alone tie the parts together, so a node's input must be spelt like a graph input, a
 * constant or another node's output. Nothing here compares a node with what its operation expects.
 */
import { writeFile } from "node:fs/promises";
import { create, type MessageInitShape, toBinary } from "@bufbuild/protobuf";
import {
  AttributeProto_AttributeType as AttributeKind,
  type AttributeProtoSchema,
  TensorProto_DataType as DataType,
  ModelProtoSchema,
  type ValueInfoProtoSchema,
} from "onnx-buf";

type Type = "float32" | "int32" | "int64" | "uint8" | "bool";
/** Sides by number, or by name where they are open. */
export type Shape = [type: Type, ...sides: (number | string)[]];
type Constant = { dims: number[]; data: Float32Array | Int32Array | BigInt64Array | Uint8Array };
/** Whole numbers are integers to a node; `{ float: 1 }` is the number 1.0. */
type Attribute = number | string | number[] | { float: number } | Constant;
type Node = [
  operation: string,
  inputs: string[],
  outputs: string[],
  attributes?: Record<string, Attribute>,
];

export type Graph = {
  inputs: Record<string, Shape>;
  outputs: Record<string, Shape>;
  constants?: Record<string, Constant>;
  /**
   * ONNX wants them sorted: what a node takes in must have been made before it, as `words` by
   * Gather before ReduceSum adds them up.
   */
  nodes: Node[];
};

const TYPES: Record<Type, DataType> = {
  float32: DataType.FLOAT,
  int32: DataType.INT32,
  int64: DataType.INT64,
  uint8: DataType.UINT8,
  bool: DataType.BOOL,
};

/** A small model with the inputs and outputs of a real one, which can't be had here. */
export async function writeGraph(path: string, graph: Graph) {
  // The opset decides how nodes are read. In 21, ReduceMean and ReduceSum take their axes as an
  // input and not as an attribute, so axes are passed as constants made by `integers`.
  const model = create(ModelProtoSchema, {
    irVersion: 10n,
    opsetImport: [{ version: 21n }],
    graph: {
      name: "made",
      input: Object.entries(graph.inputs).map(valueOf),
      output: Object.entries(graph.outputs).map(valueOf),
      initializer: Object.entries(graph.constants ?? {}).map(([name, constant]) => ({
        name,
        ...tensorOf(constant),
      })),
      node: graph.nodes.map(([opType, input, output, attributes = {}]) => ({
        opType,
        input,
        output,
        attribute: Object.entries(attributes).map(attributeOf),
      })),
    },
  });
  await writeFile(path, toBinary(ModelProtoSchema, model));
}

/** A constant of floats. */
export function floats(dims: number[], data: Iterable<number>): Constant {
  return { dims, data: Float32Array.from(data) };
}

/** A constant of 64-bit integers: sizes, axes and places. */
export function integers(...data: number[]): Constant {
  return { dims: [data.length], data: BigInt64Array.from(data, BigInt) };
}

function valueOf([name, [type, ...sides]]: [string, Shape]): MessageInitShape<
  typeof ValueInfoProtoSchema
> {
  // A number becomes a fixed side, a name an open one: `["int64", 1, "length"]` is one row of
  // whatever length a run brings.
  const dim = sides.map((side) => ({
    value:
      typeof side === "number"
        ? { case: "dimValue" as const, value: BigInt(side) }
        : { case: "dimParam" as const, value: side },
  }));
  const value = { elemType: TYPES[type], shape: { dim } };
  return { name, type: { value: { case: "tensorType", value } } };
}

function tensorOf({ dims, data }: Constant) {
  const type = {
    Float32Array: DataType.FLOAT,
    Int32Array: DataType.INT32,
    BigInt64Array: DataType.INT64,
    Uint8Array: DataType.UINT8,
  }[data.constructor.name];
  // A typed array may show only a part of its buffer, so without offset and length foreign bytes
  // could get into the tensor.
  const { buffer, byteOffset, byteLength } = data;
  const rawData = new Uint8Array(buffer as ArrayBuffer, byteOffset, byteLength);
  return { dataType: type, dims: dims.map(BigInt), rawData };
}

function attributeOf([name, value]: [string, Attribute]): MessageInitShape<
  typeof AttributeProtoSchema
> {
  if (typeof value === "string") {
    return { name, type: AttributeKind.STRING, s: new TextEncoder().encode(value) };
  }
  if (typeof value === "number") {
    return Number.isInteger(value)
      ? { name, type: AttributeKind.INT, i: BigInt(value) }
      : { name, type: AttributeKind.FLOAT, f: value };
  }
  if (Array.isArray(value)) {
    // One fraction makes the whole list floats: `[1, 2]` becomes INTS, `[1, 0.5]` FLOATS. An empty
    // list counts as INTS, as `every` holds for it.
    return value.every(Number.isInteger)
      ? { name, type: AttributeKind.INTS, ints: value.map(BigInt) }
      : { name, type: AttributeKind.FLOATS, floats: value };
  }
  // `in` throws on a string or a number, and an array would pass for a constant, so all three must
  // be dealt with before.
  return "float" in value
    ? { name, type: AttributeKind.FLOAT, f: value.float }
    : { name, type: AttributeKind.TENSOR, t: tensorOf(value) };
}
