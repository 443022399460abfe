/*
 * Reads untyped engine replies into fixed shapes that the dialogs can use without further checks.
 * Small helpers turn a value of the wrong type into null, and each reader returns null when its
 * whole part of the reply is absent, so callers can tell no data from partial data. The reference
 * goals go both ways: readReferenceGoals makes form values and goalsPayload turns them back into
 * engine fields.
 */
import { isRecord, recordOf, recordsIn } from '@lumivane/core/formats';

type Fields = Record<string, unknown>;

/** The named record; empty when there is none. */
const fieldsOf = (value: unknown, name: string): Fields => recordOf(recordOf(value)[name]);
/**
 * Null marks a figure that is absent or unusable; a real zero passes through unchanged.
 */
const number = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null);
const text = (value: unknown): string | null => (typeof value === 'string' ? value : null);
/**
 * Keeps three states, since an unknown verdict must not read as false.
 */
const flag = (value: unknown): boolean | null => (typeof value === 'boolean' ? value : null);
const hasFields = (fields: Fields) => Object.keys(fields).length > 0;

/** How a strip was brought to a loudness relative to the mix, in LU. */
export function readVocalLevel(reply: unknown) {
  const level = fieldsOf(reply, 'vocalLevel');
  if (!hasFields(level)) return null;
  return {
    stripId: text(level.stripId),
    target: number(level.targetRelLu),
    before: number(level.beforeRelLu),
    after: number(level.afterRelLu),
    faderBefore: number(level.faderDbBefore),
    faderAfter: number(level.faderDbAfter),
    delta: number(level.deltaDb),
    miss: number(level.missLu),
    warning: text(level.warning) || null,
    clamped: level.clamped === true,
    refinements: number(level.refinements) ?? 0,
  };
}

/**
 * A target needs both bounds. A given center wins over the midpoint, which lets it sit off the
 * middle of the range.
 */
function targetOf(value: Fields) {
  const lo = number(value.lo);
  const hi = number(value.hi);
  if (lo === null || hi === null) return null;
  return { lo, hi, center: number(value.center) ?? (lo + hi) / 2, fromReference: value.fromReference === true };
}

/** What is good and bad about a mix. */
export function readMixQuality(reply: unknown) {
  const quality = fieldsOf(reply, 'mixQuality');
  if (!hasFields(quality)) return null;
  const listened = fieldsOf(quality, 'listened');
  const vocal = fieldsOf(quality, 'vocal');
  const reverb = fieldsOf(quality, 'reverb');
  const lowMono = fieldsOf(quality, 'lowMono');
  const masking = fieldsOf(quality, 'masking');
  const baseline = fieldsOf(quality, 'baseline');
  return {
    listened: {
      version: number(listened.version),
      current: listened.current === true,
      quality: text(listened.quality),
    },
    vocal: {
      relLu: number(vocal.relLu),
      ok: flag(vocal.ok),
      source: text(vocal.source),
      target: targetOf(fieldsOf(vocal, 'target')),
    },
    reverb: {
      relLu: number(reverb.relLu),
      targetLu: number(reverb.targetLu),
      tooWetFrom: number(reverb.tooWetFrom),
    },
    lowMono: { corr: number(lowMono.sub120HzCorrelation), min: number(lowMono.min) },
    masking: {
      max: number(masking.max),
      alerts: recordsIn(masking.alerts).map((alert) => ({
        victim: text(alert.victim) ?? '',
        aggressor: text(alert.aggressor) ?? '',
        band: number(alert.barkBand),
        hz: number(alert.centerHz),
        inBaseline: alert.inBaseline === true,
      })),
    },
    clipping: number(fieldsOf(quality, 'clipping').clippingSamples),
    baseline: hasFields(baseline)
      ? {
          version: number(baseline.version),
          vocalRelLu: number(baseline.vocalRelLu),
          reverbRelLu: number(baseline.reverbRelLu),
          maxMasking: number(baseline.maxMasking),
        }
      : null,
    regressions: recordsIn(quality.regressions).map(({ metric, message }) => ({
      metric: text(metric) ?? '',
      message: text(message) ?? '',
    })),
    rounds: number(quality.rounds) ?? 0,
  };
}

/** Less than this apart, wet and dry are the same to an ear. */
const WET_LU = 0.05;

/** How loud vocal and reverb are against the whole mix. */
export function readMixProbe(reply: unknown) {
  if (!isRecord(reply)) return null;
  const probe = fieldsOf(reply, 'probe');
  // The nested value wins here, whereas the two relative levels below prefer the top level.
  const either = (name: string) => probe[name] ?? reply[name];
  const vocalTrack = text(probe.vocalTrack) ?? text(reply.vocalTrack);
  const telemetry = either('trackTelemetry');
  const track = vocalTrack === null ? {} : fieldsOf(telemetry, vocalTrack);
  // The dry figure from the track's telemetry is the last resort, used when no vocal level is
  // given directly.
  const vocalRelLu = number(reply.vocalRelLu) ?? number(probe.vocalRelLu) ?? number(track.relativeToMixLuDry);
  const wet = number(track.relativeToMixLu);
  // The wet level is reported only if it differs noticeably. For -3 dry, -2 wet counts and -3.02
  // does not.
  const isWet = wet !== null && vocalRelLu !== null && Math.abs(wet - vocalRelLu) >= WET_LU;
  const byBus = either('reverbRelLuByBus');
  const reverbByBus = Object.entries(isRecord(byBus) ? byBus : {}).flatMap(([bus, value]) => {
    const lu = number(value);
    // The empty array makes flatMap leave out a bus without a usable number.
    return lu === null ? [] : { bus, lu };
  });
  const reverbRelLu = number(reply.reverbRelLu) ?? number(probe.reverbRelLu);
  if (vocalRelLu === null && reverbRelLu === null && reverbByBus.length === 0) return null;
  return {
    vocalTrack,
    vocalRelLu,
    vocalWetLu: isWet ? wet : null,
    reverbRelLu,
    reverbByBus,
    fullSong: flag(reply.fullSong),
  };
}

export interface ReferenceGoals {
  vocalRelLu: number | null;
  spectralTilt: number | null;
  lraLu: number | null;
  /**
   * Both notes fields hold one note per line, where the engine has a list.
   */
  mixingNotes: string;
  masteringNotes: string;
  label: string;
}

const linesOf = (value: unknown) => (Array.isArray(value) ? value.map(String).join('\n') : '');

/** What the mix is to come close to. */
export function readReferenceGoals(record: unknown): ReferenceGoals | null {
  const goals = fieldsOf(fieldsOf(record, 'reference'), 'goals');
  if (!hasFields(goals)) return null;
  return {
    vocalRelLu: number(goals.vocalRelLu),
    spectralTilt: number(goals.spectralTiltDbPerOct),
    lraLu: number(goals.lraLu),
    mixingNotes: linesOf(goals.mixingNotes),
    masteringNotes: linesOf(goals.masteringNotes),
    label: text(goals.label) ?? '',
  };
}

/** The same for the engine; null when nothing is set. */
export function goalsPayload(form: ReferenceGoals): Record<string, unknown> | null {
  const { vocalRelLu, spectralTilt, lraLu } = form;
  const notes = (typed: string) => {
    // A blank line yields an empty array and disappears; the others are trimmed. Typing warm, an
    // empty line and close gives two notes.
    const lines = typed.split('\n').flatMap((line) => line.trim() || []);
    return lines.length > 0 ? lines : undefined;
  };
  const fields = {
    vocalRelLu: vocalRelLu ?? undefined,
    spectralTiltDbPerOct: spectralTilt ?? undefined,
    lraLu: lraLu ?? undefined,
    mixingNotes: notes(form.mixingNotes),
    masteringNotes: notes(form.masteringNotes),
    label: form.label.trim() || undefined,
  };
  // Drops the undefined fields so that the record holds only goals that were set, and its
  // emptiness can decide between a record and null.
  const set = Object.entries(fields).filter(([, value]) => value !== undefined);
  return set.length > 0 ? Object.fromEntries(set) : null;
}
