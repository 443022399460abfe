/*
 * Looks for a Creative Commons licence in free text and turns it into a label, a link and
 * conditions; a link in the text counts before a name.
 */
import type { VoiceLicense } from '../about.ts';

const NAMED = /\bCC[ -]?(0|BY(?:[ -](?:NC|SA|ND))*)(?:[ -]v?(\d\.\d))?/i;
const LINKED = /creativecommons\.org\/(?:licenses|publicdomain)\/([a-z-]+)\/(\d\.\d)/i;

/** Finds a Creative Commons licence in what somebody has written about a voice. */
export function readLicense(terms: string): VoiceLicense | undefined {
  // `CC BY-NC` without a number is taken as version 4.0.
  const [, found, version = '4.0'] = LINKED.exec(terms) ?? NAMED.exec(terms) ?? [];
  // `BY NC` and `BY-NC` both become `by-nc`, as the address needs it.
  const name = found?.toLowerCase().replaceAll(' ', '-');
  // A link may also lead to something else, such as `publicdomain/mark`, which gives undefined.
  if (name === undefined || (name !== 'zero' && name !== '0' && !name.startsWith('by'))) return undefined;
  if (!name.startsWith('by')) {
    const url = 'https://creativecommons.org/publicdomain/zero/1.0/';
    return { label: 'CC0 1.0', url, restrictions: [], needsAttribution: false };
  }
  return {
    label: `CC ${name.toUpperCase()} ${version}`,
    url: `https://creativecommons.org/licenses/${name}/${version}/`,
    restrictions: [
      ...(name.includes('nc') ? (['non-commercial'] as const) : []),
      ...(name.includes('sa') ? (['share-alike'] as const) : []),
    ],
    needsAttribution: true,
  };
}
