import { createHash, generateKeyPairSync, sign } from "node:crypto";

const SEQUENCE = 0x30;
const OBJECT_ID = 0x06;
/** "ecdsa-with-SHA256" */
const ALGORITHM = der(SEQUENCE, der(OBJECT_ID, Buffer.from("2a8648ce3d040302", "hex")));

export type Certificate = { key: string; cert: string; pin: string };

/**
 * A key for one launch and a certificate that it signed itself. The browser is told its `pin` and asks
 * for nothing else: neither names nor dates count.
 */
export function makeCertificate(): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const spki = publicKey.export({ type: "spki", format: "der" });
  const version = der(0xa0, der(0x02, Buffer.of(2)));
  const serial = der(0x02, Buffer.of(1));
  const nobody = der(SEQUENCE);
  const day = (text: string) => der(0x17, Buffer.from(`${text}0101000000Z`));
  const validity = der(SEQUENCE, day("20"), day("49"));
  const signed = der(SEQUENCE, version, serial, ALGORITHM, nobody, validity, nobody, spki);
  const signature = der(0x03, Buffer.of(0), sign("sha256", signed, privateKey));
  const certificate = der(SEQUENCE, signed, ALGORITHM, signature);
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${certificate.toString("base64")}\n-----END CERTIFICATE-----\n`,
    pin: createHash("sha256").update(spki).digest("base64"),
  };
}

/** One value of the certificate's binary notation: its kind, its length and what it holds. */
function der(kind: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const sizes =
    length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.of(kind, ...sizes), content]);
}
