import { createPublicKey, hash, verify } from 'node:crypto';
import { tx } from '@lumivane/core/i18n';

/** The length-delimited fields of a Protocol Buffers message; a package's header has no others. */
function fieldsOf(message: Buffer): [number: number, bytes: Buffer][] {
  let at = 0;
  function varint(): number {
    let value = 0;
    for (let shift = 0; ; shift += 7) {
      const byte = message.readUInt8(at++);
      value += (byte & 0x7f) * 2 ** shift;
      if (byte < 0x80) return value;
    }
  }
  const fields: [number, Buffer][] = [];
  while (at < message.length) {
    const [tag, length] = [varint(), varint()];
    fields.push([Math.floor(tag / 8), message.subarray(at, at + length)]);
    at += length;
  }
  return fields;
}

/** An extension's id is the beginning of its key's hash, in the letters a to p. */
const idOf = (key: Buffer) =>
  hash('sha256', key)
    .slice(0, 32)
    .replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));

interface Signed {
  zip: Buffer;
  algorithm: string;
  data: Buffer;
  proofs: { key?: Buffer; signature?: Buffer }[];
}

function version2(crx: Buffer): Signed {
  const keyEnd = 16 + crx.readUInt32LE(8);
  const zipStart = keyEnd + crx.readUInt32LE(12);
  const zip = crx.subarray(zipStart);
  const proofs = [{ key: crx.subarray(16, keyEnd), signature: crx.subarray(keyEnd, zipStart) }];
  return { zip, algorithm: 'sha1', data: zip, proofs };
}

function version3(crx: Buffer): Signed {
  const [rsa, ecdsa, signedHeader] = [2, 3, 10_000];
  const zipStart = 12 + crx.readUInt32LE(8);
  const zip = crx.subarray(zipStart);
  const fields = fieldsOf(crx.subarray(12, zipStart));
  const header = new Map(fields).get(signedHeader) ?? Buffer.alloc(0);
  const length = Buffer.alloc(4);
  length.writeUInt32LE(header.length);
  const proofs = fields
    .filter(([number]) => number === rsa || number === ecdsa)
    .map(([, proof]) => new Map(fieldsOf(proof)))
    .map((proof) => ({ key: proof.get(1), signature: proof.get(2) }));
  return {
    zip,
    algorithm: 'sha256',
    data: Buffer.concat([Buffer.from('CRX3 SignedData\0'), length, header, zip]),
    proofs,
  };
}

/** The archive in a package, provided that the key of the extension with this id has signed it. */
export function crxToZip(crx: Buffer, id: string): Buffer {
  const version = crx.toString('latin1', 0, 4) === 'Cr24' ? crx.readUInt32LE(4) : undefined;
  if (version !== undefined && version !== 2 && version !== 3)
    throw new Error(tx('不认识的插件包格式（CRX v{version}）', { version }));
  try {
    const { zip, algorithm, data, proofs } = version === 2 ? version2(crx) : version3(crx);
    const { key, signature } = proofs.find(({ key }) => key && idOf(key) === id)!;
    if (verify(algorithm, data, createPublicKey({ key: key!, format: 'der', type: 'spki' }), signature!)) return zip;
  } catch {}
  throw new Error(tx('插件包的签名不对，没有安装'));
}
