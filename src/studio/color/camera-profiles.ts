/*
 * Lists the camera profiles, each joining an id, a display name and a gamut key to the pair of
 * functions that converts between code values and linear light.
 */
import {
  APPLE_LOG,
  C_LOG3,
  D_LOG,
  F_LOG,
  type LogCurve,
  N_LOG,
  S_LOG3,
  V_LOG,
} from "./log-curves.ts";

type CameraProfile = LogCurve & { id: string; name: string; gamut: string };

/**
 * Profiles can share a curve and differ in gamut alone, as the two S-Log3 entries do, so a change
 * to S_LOG3 affects both.
 */
export const CAMERA_PROFILES: readonly CameraProfile[] = [
  { id: "apple-log", name: "Apple Log", gamut: "rec2020", ...APPLE_LOG },
  { id: "apple-log-2", name: "Apple Log 2", gamut: "appleWideGamut", ...APPLE_LOG },
  { id: "slog3-sgamut3cine", name: "S-Log3 / S-Gamut3.Cine", gamut: "sGamut3Cine", ...S_LOG3 },
  { id: "slog3-sgamut3", name: "S-Log3 / S-Gamut3", gamut: "sGamut3", ...S_LOG3 },
  { id: "vlog-vgamut", name: "V-Log / V-Gamut", gamut: "vGamut", ...V_LOG },
  { id: "nlog", name: "N-Log", gamut: "rec2020", ...N_LOG },
  { id: "clog3-cinema", name: "Canon Log 3 / Cinema Gamut", gamut: "cinemaGamut", ...C_LOG3 },
  { id: "flog-fgamut", name: "F-Log / F-Gamut", gamut: "rec2020", ...F_LOG },
  { id: "dlog-dgamut", name: "D-Log / D-Gamut", gamut: "dGamut", ...D_LOG },
];
