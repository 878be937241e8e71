import type { PortraitReading } from "../../runtime/portrait/look.ts";
import { PortraitModel } from "../../runtime/portrait/portrait-model.ts";
import type { Host, KindsOf } from "../kinds.ts";
import { faceModel } from "./faces.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    portrait: {
      asks: { rgba: Uint8Array; width: number; height: number; face: boolean };
      answers: PortraitReading | null;
    };
  }
}

export const portraitModel = (host: Host) => {
  const { depthModel: depth, personModel: parts, gpuProviders } = host.config;
  return new PortraitModel({ depth, parts }, host.one(faceModel), gpuProviders);
};

export const kinds: KindsOf<"portrait"> = (host) => {
  const model = host.one(portraitModel);
  return {
    portrait: ({ rgba, width, height, face }) => model.read(rgba, width, height, face),
  };
};
