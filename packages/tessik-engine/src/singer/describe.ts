/*
 * Describes recorded and network voices by their folder and derives from that the credit line and
 * what each track can do. Descriptions are kept by path and version, so tracks with the same bank
 * share one as long as its version stays the same.
 */
import type { Context, Song } from '../engine/index.ts';
import type { VoiceDescription } from './about.ts';
import { describeRecorded, versionOfVoice } from './bank/index.ts';
import { bankOf } from './built-in.ts';
import type { VocalCapabilities } from './capabilities.ts';
import { describeNetworks, isNetworkBank } from './networks/index.ts';

/** As it is to be named where its sound is published. */
export const creditOf = ({ name, author, license }: VoiceDescription): string =>
  [author && author !== name ? `${name} (${author})` : name, license?.label].filter(Boolean).join(', ');

const known = new Map<string, { version: string | undefined; description: Promise<VoiceDescription | undefined> }>();

/** Undefined for a folder without a voice. */
export function describeVoice(path: string): Promise<VoiceDescription | undefined> {
  const version = versionOfVoice(path);
  const before = known.get(path);
  if (before && before.version === version) return before.description;
  // The promise is stored before it settles, so overlapping calls share one read. A failure
  // becomes undefined and is kept too, until the version differs.
  const description = (isNetworkBank(path) ? describeNetworks(path) : describeRecorded(path)).catch(() => undefined);
  known.set(path, { version, description });
  return description;
}

/** What the singers of a song's tracks can do. */
export async function capabilitiesIn(
  context: Pick<Context, 'options'>,
  song: Song,
): Promise<Record<string, VocalCapabilities>> {
  const singers = Object.keys(song.tables.tracks).map(async (id) => {
    const bank = bankOf(context, song, id);
    const voice = bank && (await describeVoice(bank));
    // A track without a bank or a description gives an empty list, which flat() drops: it has no
    // key in the result.
    return voice ? [[id, voice.capabilities] as const] : [];
  });
  return Object.fromEntries((await Promise.all(singers)).flat());
}
