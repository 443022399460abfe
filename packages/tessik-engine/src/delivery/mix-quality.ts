import type { MixGoals, Texts } from '@lumivane/core/music';
import { barkCentreHz } from '../signal/index.ts';
import type { MixFigures } from './mix-figures.ts';
import { VOCAL_TOLERANCE_LU } from './mix-goals.ts';
import { told } from './rendering.ts';

/** Usual for a voice that leads, against the whole mix. */
const VOCAL_LU = { lo: -4, hi: -1 };
/** What all reverbs give back, against the whole mix. */
const REVERB_LU = { target: -15, tooWetFrom: -9 };
/** With less in common, lows lose a decibel or more where both channels become one. */
const LEAST_LOW_CORRELATION = 0.7;
/** A sound that loses more than this to another one is hardly heard as itself. */
const COVERED = 0.5;
const MOST_ALERTS = 6;
/** Smaller changes are no step back. */
const WORSE = { lu: 0.5, share: 0.1 };

interface Heard extends MixFigures {
  version: number;
  /** The song hasn't changed since. */
  isCurrent: boolean;
  fullSong: boolean;
}

/** The last measurement of the whole song that was no step back, and how many there were in all. */
export interface MixChecks {
  baseline?: Heard;
  rounds: number;
}

function vocalTarget({ vocalRelLu: goal }: MixGoals) {
  if (goal === undefined) return { ...VOCAL_LU, center: (VOCAL_LU.lo + VOCAL_LU.hi) / 2, fromReference: false };
  return { lo: goal - VOCAL_TOLERANCE_LU, hi: goal + VOCAL_TOLERANCE_LU, center: goal, fromReference: true };
}

const voiceOf = ({ vocal, tracks }: Heard) => (vocal === undefined ? undefined : tracks.get(vocal)?.dryLu);
const strongest = ({ masking: [first] }: Heard) => first?.share ?? 0;

interface Regression {
  metric: string;
  message: string;
}

function regressionsOf(now: Heard, before: Heard, goals: MixGoals, lang: keyof Texts): Regression[] {
  const { lo, hi } = vocalTarget(goals);
  const tell = (metric: string, text: Texts, from: string, to: string) => ({
    metric,
    message: `${text[lang]}${lang === 'zh' ? '：' : ': '}${from} → ${to}`,
  });
  const lu = (value: number | undefined) => `${told(value) ?? '–'} LU`;
  const found: Regression[] = [];
  /** Outside of the range is worse the further away it is. */
  const worse = (from: number | undefined, to: number | undefined, low: number, high: number) => {
    const miss = (value: number) => Math.max(0, low - value, value - high);
    return from !== undefined && to !== undefined && miss(to) > miss(from) + WORSE.lu;
  };
  if (now.vocal === before.vocal && worse(voiceOf(before), voiceOf(now), lo, hi))
    found.push(
      tell(
        'vocalRelLu',
        { zh: '人声离目标更远了', en: 'The voice is further from its goal' },
        lu(voiceOf(before)),
        lu(voiceOf(now)),
      ),
    );
  if (worse(before.reverbRelLu, now.reverbRelLu, Number.NEGATIVE_INFINITY, REVERB_LU.tooWetFrom))
    found.push(
      tell(
        'reverbRelLu',
        { zh: '混响更重了', en: 'There is more reverb' },
        lu(before.reverbRelLu),
        lu(now.reverbRelLu),
      ),
    );
  if (strongest(now) > Math.max(COVERED, strongest(before) + WORSE.share)) {
    const percent = (heard: Heard) => `${Math.round(strongest(heard) * 100)}%`;
    found.push(
      tell('masking', { zh: '轨道之间盖得更多了', en: 'Tracks cover each other more' }, percent(before), percent(now)),
    );
  }
  return found;
}

/** What is good and bad about a mix, against its goals and the measurement before; and what the next one is held against. */
export function judgeMix(
  now: Heard,
  { goals, checks, lang }: { goals: MixGoals; checks: MixChecks; lang: keyof Texts },
) {
  const { baseline } = checks;
  const regressions = now.fullSong && baseline ? regressionsOf(now, baseline, goals, lang) : [];
  const rounds = checks.rounds + (now.fullSong ? 1 : 0);
  const stays = !now.fullSong || regressions.length > 0;
  const next: MixChecks = { rounds, ...(stays ? baseline && { baseline } : { baseline: now }) };
  const target = vocalTarget(goals);
  const relLu = told(voiceOf(now));
  const quality = {
    listened: { version: now.version, current: now.isCurrent, quality: now.fullSong ? 'full' : 'part' },
    ...(now.vocal !== undefined &&
      relLu !== undefined && {
        vocal: { relLu, ok: relLu >= target.lo && relLu <= target.hi, source: now.vocal, target },
      }),
    ...(now.reverbRelLu !== undefined && {
      reverb: { relLu: told(now.reverbRelLu), targetLu: REVERB_LU.target, tooWetFrom: REVERB_LU.tooWetFrom },
    }),
    ...(now.lowCorrelation !== undefined && {
      lowMono: { sub120HzCorrelation: Math.round(now.lowCorrelation * 100) / 100, min: LEAST_LOW_CORRELATION },
    }),
    masking: {
      max: Math.round(strongest(now) * 100) / 100,
      alerts: now.masking
        .filter(({ share }) => share > COVERED)
        .slice(0, MOST_ALERTS)
        .map(({ victim, aggressor, band }) => ({
          victim,
          aggressor,
          barkBand: band + 1,
          centerHz: Math.round(barkCentreHz(band)),
          inBaseline:
            baseline?.masking.some(
              (one) => one.share > COVERED && one.victim === victim && one.aggressor === aggressor,
            ) === true,
        })),
    },
    clipping: { clippingSamples: now.mix.clipped },
    ...(now.fullSong &&
      baseline && {
        baseline: {
          version: baseline.version,
          vocalRelLu: told(voiceOf(baseline)),
          reverbRelLu: told(baseline.reverbRelLu),
          maxMasking: Math.round(strongest(baseline) * 100) / 100,
        },
      }),
    regressions,
    rounds,
  };
  return { quality, next };
}
