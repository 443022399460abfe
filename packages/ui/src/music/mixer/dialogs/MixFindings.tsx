/*
 * Turns one raw measurement reply into a list of facts, a list of remarks and a table of tracks.
 * The reply is read three ways: directly for loudness, peak and range, through readMixQuality for
 * verdicts against targets and a baseline, and through readMixProbe for wet vocal and reverb bus
 * levels. Figures that are not finite numbers show as a dash or drop out with their row. Nothing
 * is measured here, so the numbers stay those of the reply while the project's version moves on.
 */
import { decimalText, percentText, tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useSyncExternalStore } from 'react';
import { useStripList } from '../model/index.ts';
import { readMixProbe, readMixQuality } from './readers.ts';

/** What the engine has measured of a mix, beside what the readers take from it. */
export interface Probe {
  loudness?: number;
  truePeak?: number;
  range?: number;
  spectralTiltDbPerOct?: number;
  goals?: { lraLu?: number; spectralTiltDbPerOct?: number };
  /**
   * Keyed by track id, which also serves as the row heading when an entry has no name.
   */
  trackTelemetry?: Record<string, { name?: string; loudness?: number; relativeToMixLu?: number; truePeak?: number }>;
}

/**
 * Derived from the reader's return type, so a change in readMixQuality reaches balanceOf and
 * Remarks through the type checker.
 */
type Quality = NonNullable<ReturnType<typeof readMixQuality>>;

/**
 * Rejects NaN and the infinities as well as missing values, since the reply's types are not
 * checked at run time.
 */
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
/**
 * Swaps the hyphen for a real minus sign, so negative levels read as numbers.
 */
const decimal = (value: number, digits = 1) => decimalText(value, digits, { exact: true }).replace('-', '−');
const shown = (value: number | null | undefined, unit: string) => (isNumber(value) ? `${decimal(value)} ${unit}` : '—');

interface Fact {
  label: string;
  value: string;
  /** What it should be, or was the last time. */
  notes?: (string | false | null | undefined)[];
  bad?: boolean;
}

/**
 * Gives false instead of a text when there is no goal, and the note then vanishes.
 */
const goalText = (value: number | null | undefined, unit: string) =>
  isNumber(value) && tx('目标 {value}', { value: shown(value, unit) });
const lastText = (value: number | null | undefined, unit: string) =>
  isNumber(value) && tx('上次 {value}', { value: shown(value, unit) });

/**
 * Builds one fact for each balance figure that was measured; a null figure leaves its row out
 * altogether. Limits may be missing on their own, in which case the row still appears but is not
 * marked bad by that limit.
 */
function balanceOf({ vocal, reverb, lowMono, masking, baseline }: Quality, nameOf: (id: string) => string): Fact[] {
  const facts: Fact[] = [];
  if (vocal.relLu !== null) {
    const { target } = vocal;
    // Null when the target lacks a bound, and the range note is then dropped. With lo -6 and hi -2
    // the note names the span from −6.0 to −2.0 LU.
    const range = target && tx('{lo} 到 {hi} LU', { lo: decimal(target.lo), hi: decimal(target.hi) });
    facts.push({
      label: tx('人声相对整体'),
      value: shown(vocal.relLu, 'LU'),
      notes: [
        vocal.source && nameOf(vocal.source),
        range && (target.fromReference ? tx('参考目标 {range}', { range }) : tx('一般 {range}', { range })),
        lastText(baseline?.vocalRelLu, 'LU'),
      ],
      bad: vocal.ok === false,
    });
  }
  if (reverb.relLu !== null)
    facts.push({
      label: tx('混响相对整体'),
      value: shown(reverb.relLu, 'LU'),
      notes: [
        isNumber(reverb.targetLu) && tx('一般 {range}', { range: shown(reverb.targetLu, 'LU') }),
        lastText(baseline?.reverbRelLu, 'LU'),
      ],
      bad: reverb.tooWetFrom !== null && reverb.relLu > reverb.tooWetFrom,
    });
  if (lowMono.corr !== null)
    facts.push({
      label: tx('120 Hz 以下相关度'),
      value: decimal(lowMono.corr, 2),
      notes: [isNumber(lowMono.min) && tx('至少 {value}', { value: decimal(lowMono.min) })],
      bad: lowMono.min !== null && lowMono.corr < lowMono.min,
    });
  if (masking.max !== null) {
    // Shares are fractions of one, so 0.347 becomes 35 percent.
    const percent = (share: number) => percentText(Math.round(share * 100));
    facts.push({
      label: tx('最多被盖住'),
      value: percent(masking.max),
      notes: [isNumber(baseline?.maxMasking) && tx('上次 {value}', { value: percent(baseline.maxMasking) })],
      bad: masking.alerts.length > 0,
    });
  }
  return facts;
}

/**
 * Collects advice in a fixed order: regressions, clipping, low end, reverb, then masking. The low
 * end and reverb conditions match the ones that mark rows in balanceOf, so keep both in step when
 * changing a limit.
 */
function Remarks({ quality, nameOf }: { quality: Quality; nameOf: (id: string) => string }) {
  const { lowMono, reverb, clipping, masking, regressions } = quality;
  const remarks = [
    ...regressions.map(({ message }) => tx('比上次差：{message}', { message })),
    (clipping ?? 0) > 0 && tx('有 {n} 个采样削波：把总线音量调低一点。', { n: clipping ?? 0 }),
    lowMono.corr !== null &&
      lowMono.min !== null &&
      lowMono.corr < lowMono.min &&
      tx('低频左右不一致，合成单声道会变轻：给低音轨或主输出加“低频单声道”。'),
    reverb.relLu !== null &&
      reverb.tooWetFrom !== null &&
      reverb.relLu > reverb.tooWetFrom &&
      tx('混响太重：把混响总线或发送调低。'),
    ...masking.alerts.map(({ victim, aggressor, hz, inBaseline }) => {
      const names = { victim: nameOf(victim), aggressor: nameOf(aggressor), hz: hz ?? 0 };
      const text = tx('“{victim}”被“{aggressor}”盖住了，{hz} Hz 附近最多', names);
      // Masking that the baseline already had is still listed, but with a suffix that tells it
      // from new trouble.
      return inBaseline ? `${text}${tx('（上次就有）')}` : text;
    }),
  ].filter((remark) => remark !== false);
  if (remarks.length === 0) return null;
  return (
    <ul className="mu-mx-remarks" aria-label={tx('要留意的地方')}>
      {remarks.map((remark) => (
        <li key={remark}>{remark}</li>
      ))}
    </ul>
  );
}

/** What was measured of the mix: its figures, what they should be, and what to do about them. */
export function MixFindings({ project, reply }: { project: ProjectClient; reply: Probe }) {
  // Subscribing to the mirror makes the component read the version again after each change, which
  // is what brings up the stale note below.
  const version = useSyncExternalStore(project.mirror.subscribe, () => project.version);
  const strips = useStripList(project);
  // Falls back to the raw id for a strip that is not in the list, such as one deleted since the
  // measurement.
  const nameOf = (id: string) => strips.find((strip) => strip.id === id)?.name ?? id;
  const probe = readMixProbe(reply);
  const quality = readMixQuality(reply);
  const buses = probe?.reverbByBus ?? [];
  const { range, spectralTiltDbPerOct: tilt, goals } = reply;
  const facts: Fact[] = [
    { label: tx('响度'), value: shown(reply.loudness, 'LUFS') },
    { label: tx('真峰值'), value: shown(reply.truePeak, 'dBTP'), bad: (reply.truePeak ?? -1) > 0 },
    { label: tx('响度范围'), value: shown(range, 'LU'), notes: [goalText(goals?.lraLu, 'LU')] },
    ...(isNumber(tilt)
      ? [
          {
            label: tx('频谱倾斜'),
            value: shown(tilt, 'dB/oct'),
            notes: [goalText(goals?.spectralTiltDbPerOct, 'dB/oct')],
          },
        ]
      : []),
    ...(quality ? balanceOf(quality, nameOf) : []),
    ...(isNumber(probe?.vocalWetLu) ? [{ label: tx('人声连混响'), value: shown(probe.vocalWetLu, 'LU') }] : []),
    ...(buses.length > 1 ? buses : []).map(({ bus, lu }) => ({ label: nameOf(bus), value: shown(lu, 'LU') })),
  ];
  // Null when the reply names no version, and no claim about staleness is made then.
  const heard = quality?.listened.version ?? null;
  return (
    <>
      {heard !== null && heard !== version && (
        <p className="mu-mx-note warn">{tx('测量以后工程改过了，数字是之前的。')}</p>
      )}
      <dl className="mu-mx-facts">
        {facts.map(({ label, value, notes = [], bad }) => (
          <div key={label} className={bad ? 'bad' : undefined}>
            <dt>{label}</dt>
            <dd>{value}</dd>
            {notes.map((note) => note && <dd key={note}>{note}</dd>)}
          </div>
        ))}
      </dl>
      {quality && <Remarks quality={quality} nameOf={nameOf} />}
      <table className="mu-mx-table">
        <thead>
          <tr>
            <th>{tx('轨道')}</th>
            <th>{tx('响度')}</th>
            <th>{tx('相对整体')}</th>
            <th>{tx('真峰值')}</th>
          </tr>
        </thead>
        <tbody>
          {Object.entries(reply.trackTelemetry ?? {}).map(([id, track]) => (
            <tr key={id}>
              <th>{track.name ?? id}</th>
              <td>{shown(track.loudness, 'LUFS')}</td>
              <td>{shown(track.relativeToMixLu, 'LU')}</td>
              <td>{shown(track.truePeak, 'dBTP')}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {(quality?.rounds ?? 0) > 0 && (
        <p className="mu-mx-note">{tx('打开工程以来，整首歌测量了 {n} 次。', { n: quality?.rounds ?? 0 })}</p>
      )}
    </>
  );
}
