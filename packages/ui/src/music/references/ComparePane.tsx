/*
 * Lets the user pick a tap point and a range of bars, starts a comparison of the mix with one
 * reference, and shows the result as spectra and tables. The choices and the result live in the
 * deliver view store; compareReference is called without arguments. A result is shown only if its
 * referenceId is that of the reference on display, so one made for another song never appears
 * here. The loudness matching in the middle belongs to listening and goes through setReferenceAb
 * instead.
 */
import { tx } from '@lumivane/core/i18n';
import type { Reference, ReferenceComparison } from '@lumivane/core/music';
import { LoaderCircle } from 'lucide-react';
import { clamp, useDeliverView } from '../state/index.ts';
import { AB_MATCHES, setReferenceAb } from './ab.ts';
import { CommitNumberField } from './commit-fields.tsx';
import { BAND_LABELS, compareReference } from './references.ts';

const round = (value: number) => Math.round(value * 10) / 10;
/**
 * Only the plus has to be added, as a negative number brings its own sign: 2.34 becomes "+2.3" and
 * -1.26 becomes "-1.3".
 */
const signed = (value: number) => `${value > 0 ? '+' : ''}${round(value)}`;
/**
 * Bottom of the spectrum plot. Quieter bands are drawn at this level, and so are bands without a
 * value, which keeps both lines unbroken.
 */
const FLOOR_DB = -60;

/** Both long-term spectra, in thirds of an octave. */
function Spectra({ spectrum }: { spectrum: ReferenceComparison['spectrum'] }) {
  const line = (pick: (band: ReferenceComparison['spectrum'][number]) => number | undefined) =>
    spectrum
      .map((band, index) => {
        // Bands are spread evenly by index over the 300 units of the viewBox: with 31 bands,
        // number 15 lands at 150. Math.max avoids 0 / 0 when there is a single band.
        const x = (index / Math.max(1, spectrum.length - 1)) * 300;
        // SVG counts downwards, and dividing by the negative floor turns the scale the right way:
        // 0 dB gives 0 at the top, -20 dB gives 30, and -60 dB gives 90 at the bottom.
        return `${round(x)},${round((clamp(pick(band) ?? FLOOR_DB, FLOOR_DB, 0) / FLOOR_DB) * 90)}`;
      })
      .join(' ');
  return (
    <figure className="mu-ref-spectrum">
      <svg viewBox="0 0 300 90" preserveAspectRatio="none" role="img" aria-label={tx('长期平均频谱')}>
        <polyline className="ref" points={line(({ refDb }) => refDb)} />
        <polyline className="mix" points={line(({ mixDb }) => mixDb)} />
      </svg>
      <figcaption>
        {tx('长期平均频谱')}
        <span className="mix">{tx('混音')}</span>
        <span className="ref">{tx('参考曲')}</span>
      </figcaption>
    </figure>
  );
}

function Results({ compare }: { compare: ReferenceComparison }) {
  // The labels also serve as row keys, so they have to differ from each other in each language. An
  // empty unit leaves out the small print.
  const levels: [label: string, unit: string, pair: { mix?: number; ref?: number }][] = [
    [tx('整合响度'), 'LUFS', compare.loudness],
    [tx('真峰值'), 'dBTP', compare.truePeak],
    [tx('峰值响度比'), 'dB', compare.peakToLoudness],
    [tx('峰值因数'), 'dB', compare.crest],
    [tx('宽度（Side/Mid）'), 'dB', compare.width],
    [tx('120 Hz 以下相关度'), '', compare.lowCorrelation],
  ];
  // Mix minus reference, so a plus means the mix has more. The test is for undefined because 0 is
  // a real measurement: -14 against -9.5 gives "-4.5", while one absent side gives a dash.
  const difference = (mix: number | undefined, ref: number | undefined) =>
    mix === undefined || ref === undefined ? '–' : signed(mix - ref);
  return (
    <>
      <Spectra spectrum={compare.spectrum} />
      <table className="mu-mx-table">
        <thead>
          <tr>
            <th />
            <th>{tx('混音')}</th>
            <th>{tx('参考曲')}</th>
            <th>{tx('差')}</th>
          </tr>
        </thead>
        <tbody>
          {levels.map(([label, unit, { mix, ref }]) => (
            <tr key={label}>
              <th scope="row">
                {label}
                {unit && <small> {unit}</small>}
              </th>
              <td>{mix ?? '–'}</td>
              <td>{ref ?? '–'}</td>
              <td>{difference(mix, ref)}</td>
            </tr>
          ))}
        </tbody>
      </table>
      <table className="mu-mx-table">
        <thead>
          <tr>
            <th>{tx('频段')}</th>
            <th>{tx('混音')}</th>
            <th>{tx('参考曲')}</th>
            <th>{tx('能量差')}</th>
            <th>{tx('宽度差')}</th>
          </tr>
        </thead>
        <tbody>
          {compare.bands.map(({ name, mixDb, refDb, mixWidth, refWidth }) => (
            <tr key={name}>
              <th scope="row">
                {BAND_LABELS[name]?.() ?? name}
                <small> dB</small>
              </th>
              <td>{mixDb ?? '–'}</td>
              <td>{refDb ?? '–'}</td>
              <td>{difference(mixDb, refDb)}</td>
              <td>{difference(mixWidth, refWidth)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </>
  );
}

/** How the reference is made as loud as the mix when it is heard in its place. */
function Matching({ hasRegion }: { hasRegion: boolean }) {
  // The option for matching by region is disabled without a region of this reference. The gain
  // comes from the engine's last answer, and it is shown only while a reference is heard.
  const { matchBy, listening, last } = useDeliverView((view) => view.ab);
  return (
    <div className="mu-ref-bar">
      <span>{tx('参考曲配平')}</span>
      <select
        className="mu-mx-out"
        aria-label={tx('参考曲配平')}
        value={matchBy}
        onChange={({ target: { value } }) => void setReferenceAb({ matchBy: value as typeof matchBy })}
      >
        {AB_MATCHES.map(([value, label]) => (
          <option key={value} value={value} disabled={value === 'region' && !hasRegion}>
            {label()}
          </option>
        ))}
      </select>
      {listening !== 'mix' && last && <span>{signed(last.gainDb)} dB</span>}
    </div>
  );
}

/** The mix against the selected reference. */
export function ComparePane({ reference, bars }: { reference: Reference; bars: number }) {
  const comparing = useDeliverView((view) => view.comparing);
  const compare = useDeliverView((view) => view.compare);
  const tap = useDeliverView((view) => view.compareTap);
  const chosen = useDeliverView((view) => view.compareBars);
  const ab = useDeliverView((view) => view.ab);
  // The A/B settings hold one region id, which belongs to the reference in ab.ref. For another
  // reference it is ignored, so that a region isn't looked up in the wrong song.
  const region = ab.ref === reference.id ? reference.regions?.find(({ id }) => id === ab.region) : undefined;
  // Bars the user has set come first, then those tied to the chosen region, then the whole song.
  // In a song of 64 bars with neither, that is 1–64.
  const place = chosen ?? region?.mixBars ?? { startBar: 1, endBar: bars };
  // Both ends are stored even when one changes, because the other may come from the region or the
  // default. With a region at 9–16, setting the end to 24 stores 9–24, and from then on the stored
  // range outranks the region.
  const setBars = (change: Partial<typeof place>) =>
    useDeliverView.setState({ compareBars: { startBar: place.startBar, endBar: place.endBar, ...change } });
  return (
    <section className="mu-ref-compare" aria-label={tx('和混音比较')}>
      <div className="mu-ref-bar">
        <select
          className="mu-mx-out"
          aria-label={tx('取点')}
          title={tx('取点')}
          value={tap}
          onChange={({ target: { value } }) => useDeliverView.setState({ compareTap: value as typeof tap })}
        >
          <option value="post_master">{tx('母带后')}</option>
          <option value="pre_master">{tx('母带前')}</option>
        </select>
        <span>{tx('小节')}</span>
        <CommitNumberField
          value={place.startBar}
          min={1}
          max={place.endBar}
          label={tx('起始小节')}
          onCommit={(bar) => setBars({ startBar: Math.round(bar) })}
        />
        <span>–</span>
        <CommitNumberField
          value={place.endBar}
          min={place.startBar}
          max={bars}
          label={tx('结束小节')}
          onCommit={(bar) => setBars({ endBar: Math.round(bar) })}
        />
        <button type="button" className="btn p sm" disabled={comparing} onClick={() => void compareReference()}>
          {comparing && <LoaderCircle size={13} className="spin" aria-hidden />}
          {tx('和混音比较')}
        </button>
      </div>
      <Matching hasRegion={region !== undefined} />
      {compare?.referenceId === reference.id ? (
        <Results compare={compare} />
      ) : (
        <p className="mu-mx-note">{tx('渲染混音，比响度、动态、宽度和各个频段。')}</p>
      )}
    </section>
  );
}
