/*
 * Turns the analysis held in the rap tools store into labelled rows and a list of counted issues.
 * It starts no analysis itself and shows nothing until the store holds one. Parts that
 * readRapAnalysis could not find arrive as null and lose their row.
 */
import { decimalText, tx } from '@lumivane/core/i18n';
import { useRapTools } from './tools.ts';

const one = (value: number) => decimalText(value, 1, { exact: true });

/** What the engine found in the rap of a range. */
export function RapAnalysis() {
  const analysis = useRapTools((tools) => tools.analysis);
  if (!analysis) return null;
  const { rapNotes, density, breaths, stress, drumHits, issueCounts, issues } = analysis;
  if (rapNotes === 0) return <p className="mu-dl-note">{tx('这个范围里没有说唱音节')}</p>;
  // Density, breaths and stress may be null, and && passes that null on as the value, so the row
  // is dropped below. The plain counts are strings, so a 0 still shows.
  const rows: [key: string, label: string, value: string | null][] = [
    ['notes', tx('音节'), String(rapNotes)],
    [
      'density',
      tx('密度'),
      density &&
        `${one(density.perBeat)} ${tx('个 / 拍')} · ${tx('最快')} ${one(density.maxPerSecond)} ${tx('个 / 秒')}`,
    ],
    [
      'breaths',
      tx('气口'),
      breaths && `${tx('{n} 句', { n: breaths.phrases })} · ${tx('最长')} ${one(breaths.longestPhraseSeconds)} s`,
    ],
    [
      'stress',
      tx('重音'),
      stress &&
        `${tx('弱')} ${stress.weak} · ${tx('次重')} ${stress.secondary} · ${tx('重')} ${stress.strong}${tx('（{text}）', { text: `${tx('落在拍上')} ${stress.strongOnBeat}` })}`,
    ],
    ['drums', tx('鼓点'), String(drumHits)],
  ];
  // One line per code; its message is that of the first issue with the code, or nothing if none is
  // listed.
  const counts = Object.entries(issueCounts);
  return (
    <>
      {rows.map(
        ([key, label, value]) =>
          value !== null && (
            <div key={key} className="mu-rap-kv" data-k={key}>
              <span>{label}</span>
              <span>{value}</span>
            </div>
          ),
      )}
      {counts.length > 0 && (
        <ul className="mu-dl-checks" aria-label={tx('提示')}>
          {counts.map(([code, count]) => (
            <li key={code}>
              {code} ×{count} {issues.find((issue) => issue.code === code)?.message}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
