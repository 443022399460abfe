/*
 * Looks up voices and keeps, per voice and speaker, the state of a range measurement made by a
 * project tool. `probeVoicebank` writes a busy entry, awaits the tool and then replaces that state
 * with a range or an error. `cancelProbe` marks the entry and aborts its controller; the entry
 * turns idle once the awaited call returns.
 */
import { create } from 'zustand';
import { numberOf, runProjectTool, textsOf } from '../session/index.ts';
import { readVocalRange, type VocalAsset, type VocalRange } from '../singers/index.ts';

export const bankOf = (banks: readonly VocalAsset[], asset: unknown): VocalAsset | undefined =>
  banks.find(({ name, path }) => asset !== undefined && (name === asset || path === asset));

/** The range to show beside a field: the speaker's own where it is known, else the voice's. */
export function shownRange(bank: VocalAsset, speaker: unknown, ofSpeaker: boolean): VocalRange | null {
  // With `ofSpeaker` false the voice's range goes first, and the speaker's own, even one of
  // unknown source, is the last resort.
  const own = bank.speakers.find(({ name }) => name === speaker)?.range ?? null;
  if (ofSpeaker && own && own.source !== 'unknown') return own;
  return bank.range ?? own;
}

export interface VoicebankProbe {
  busy: boolean;
  cancelling: boolean;
  ctl: AbortController | null;
  startedAt: number;
  range: VocalRange | null;
  error: null | 'none' | 'failed';
  seconds: number | null;
  warnings: string[];
}

/** Measurements of how low and high a voice sings, by voice and speaker. */
export const useVoicebankProbe = create<{ by: Record<string, VoicebankProbe> }>()(() => ({ by: {} }));

export const probeKey = (path: string, speaker = ''): string => `${path}\n${speaker}`;

const setProbe = (key: string, change: Partial<VoicebankProbe>) =>
  useVoicebankProbe.setState(({ by }) => ({ by: { ...by, [key]: { ...by[key]!, ...change } } }));

/** Lets the engine measure a voice's range. One measurement of a voice runs at a time. */
export async function probeVoicebank(path: string, speaker?: string): Promise<void> {
  const key = probeKey(path, speaker);
  // The busy flag is set below before the first await, so a second call for the same key stops
  // here.
  if (useVoicebankProbe.getState().by[key]?.busy) return;
  const ctl = new AbortController();
  const fresh = { busy: true, cancelling: false, ctl, startedAt: Date.now(), range: null, error: null };
  setProbe(key, { ...fresh, seconds: null, warnings: [] });
  const args = { path, ...(speaker && { speaker }) };
  const reply = await runProjectTool('tessik_probe_voicebank', args, { signal: ctl.signal });
  // The range may sit under `range` or be the reply itself. Without a `low` it counts as not
  // measured.
  const measured = readVocalRange(reply?.range ?? reply);
  const range = measured?.low == null ? null : { ...measured, source: 'measured' as const };
  // `none` means an answer without a usable range, `failed` no answer. An aborted call without an
  // answer shows no error.
  const missing = reply ? 'none' : 'failed';
  setProbe(key, {
    busy: false,
    cancelling: false,
    ctl: null,
    range,
    error: range || (!reply && ctl.signal.aborted) ? null : missing,
    seconds: numberOf(reply?.seconds),
    warnings: textsOf(reply?.warnings),
  });
}

export function cancelProbe(key: string): void {
  const probe = useVoicebankProbe.getState().by[key];
  if (!probe?.busy) return;
  setProbe(key, { cancelling: true });
  probe.ctl?.abort();
}
