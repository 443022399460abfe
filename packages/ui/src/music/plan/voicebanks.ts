import { pitchName } from '@lumivane/core/music';
import { create } from 'zustand';
import { type Fields, fieldsOf, listOf, numberOf, runProjectTool, textOf, textsOf } from '../session/index.ts';

/** How low and how high a voice sings, as MIDI pitches; declared by its maker, or measured. */
export interface VoiceRange {
  low: number | null;
  high: number | null;
  source: 'declared' | 'measured' | 'unknown';
}

export interface Voicebank {
  name: string;
  path: string;
  speakers: { name: string; range: VoiceRange | null }[];
  range: VoiceRange | null;
}

export function readVoiceRange(value: unknown): VoiceRange | null {
  const range = fieldsOf(value);
  if (!range) return null;
  const source = range.source === 'declared' || range.source === 'measured' ? range.source : 'unknown';
  return { low: numberOf(range.low), high: numberOf(range.high), source };
}

/** The singing voices of a list of assets, wherever the reply holds its lists. */
export function readVoicebanks(reply: unknown): Voicebank[] {
  const fields = fieldsOf(reply) ?? {};
  const lists = [...Object.values(fields), ...Object.values(fieldsOf(fields.result) ?? {})];
  return lists.flatMap(listOf).flatMap((asset): Voicebank[] => {
    const { speakers, range, vocal } = fieldsOf(asset.capabilities) ?? {};
    const path = textOf(asset.absolutePath) || textOf(asset.path);
    const name = textOf(asset.name) || path;
    if (!name || !(vocal || speakers || asset.speakers || asset.type === 'voicebank')) return [];
    const named = listOf(speakers ?? asset.speakers).map((speaker) => ({
      name: textOf(speaker.name) || textOf(speaker.id),
      range: readVoiceRange(speaker.range),
    }));
    return [{ name, path, speakers: named, range: readVoiceRange(fieldsOf(vocal)?.range ?? range) }];
  });
}

export const bankOf = (banks: readonly Voicebank[], asset: unknown): Voicebank | undefined =>
  banks.find(({ name, path }) => asset !== undefined && (name === asset || path === asset));

/** The range to show beside a field: the speaker's own where it is known, else the voice's. */
export function shownRange(bank: Voicebank, speaker: unknown, ofSpeaker: boolean): VoiceRange | null {
  const own = bank.speakers.find(({ name }) => name === speaker)?.range ?? null;
  if (ofSpeaker && own && own.source !== 'unknown') return own;
  return bank.range ?? own;
}

export const rangeText = ({ low, high }: VoiceRange): string =>
  low === null || high === null ? '' : `${pitchName(low)}–${pitchName(high)}`;

export interface VoicebankProbe {
  busy: boolean;
  cancelling: boolean;
  ctl: AbortController | null;
  startedAt: number;
  range: VoiceRange | null;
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
  if (useVoicebankProbe.getState().by[key]?.busy) return;
  const ctl = new AbortController();
  const fresh = { busy: true, cancelling: false, ctl, startedAt: Date.now(), range: null, error: null };
  setProbe(key, { ...fresh, seconds: null, warnings: [] });
  const args = { path, ...(speaker && { speaker }) };
  const reply = await runProjectTool<Fields>('tessik_probe_voicebank', args, { signal: ctl.signal });
  const measured = readVoiceRange(reply?.range ?? reply);
  const range = measured?.low == null ? null : { ...measured, source: 'measured' as const };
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
