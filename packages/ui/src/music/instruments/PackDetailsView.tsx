/*
 * Shows everything known of a pack, or of one instrument when the spot also names an entry. The
 * spot picks pack, instrument and running job out of the browser store, and the full details are
 * requested when the pack changes. Facts are collected as name and value pairs, and those without
 * a value are not drawn. Clicking a sound in the list, or the back button, rewrites the store's
 * detail field, which moves the user between these views.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { LibraryInstrument } from '@lumivane/core/music';
import { ArrowLeft } from 'lucide-react';
import { useEffect } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { familyLabel, languageLabel } from '../sounds/index.ts';
import { assignInstrument, unusable } from './assign.ts';
import { hasEnded, instrumentAt, type Spot, useInstrumentBrowser } from './browser.ts';
import { InstallButton } from './InstallButton.tsx';
import { JobRow } from './InstallQueue.tsx';
import { loadPackDetails } from './library.ts';
import { isFromCatalog } from './pack-menu.ts';
import { isSecure, openPage } from './port.ts';
import { hostedText, Rights, tierText } from './rights.tsx';
import { packTitle } from './rows.ts';
import { Verified } from './Verified.tsx';
import { VocalRangeSection } from './VocalRangeSection.tsx';
import { verifyPack } from './verify.ts';

const NOTES = ['C', 'C♯', 'D', 'D♯', 'E', 'F', 'F♯', 'G', 'G♯', 'A', 'A♯', 'B'];
/**
 * Twelve pitches make an octave, and pitch 60 is C4: 60 % 12 is 0, which gives C, and 60 / 12 - 1
 * is 4. Expects whole numbers from 0 up, since a negative remainder finds no name.
 */
const noteName = (pitch: number) => `${NOTES[pitch % 12]}${Math.floor(pitch / 12) - 1}`;

function UseButton({ instrument }: { instrument: LibraryInstrument }) {
  const why = unusable(instrument);
  // Three outcomes: no obstacle gives an active button; an obstacle on an installed instrument
  // gives a disabled one with the reason as tooltip; an obstacle on one not installed gives none,
  // as installing comes first.
  if (why !== null && !instrument.installed) return null;
  return (
    <button
      type="button"
      className="btn p"
      disabled={why !== null}
      title={why ?? undefined}
      onClick={() => void assignInstrument(instrument, 'auto')}
    >
      {tx('用到工程里')}
    </button>
  );
}

/**
 * Only the first 20 sounds of a pack are listed, so a large pack doesn't flood the view.
 */
const MOST_LISTED = 20;

/** What a pack holds, each to be installed or used by itself. */
function Sounds({ instruments }: { instruments: readonly LibraryInstrument[] }) {
  return (
    <ul className="mu-lib-sounds" aria-label={tx('乐器')}>
      {instruments.slice(0, MOST_LISTED).map((one) => {
        // Used twice: as the new detail when the name is clicked, and as the target of the install
        // button.
        const spot = { pack: one.pack, entry: one.entry };
        return (
          <li key={one.entry}>
            <button
              type="button"
              className="mu-lib-link"
              onClick={() => useInstrumentBrowser.setState({ detail: spot })}
            >
              {one.name}
            </button>
            <InstallButton spot={spot} instrument={one} />
          </li>
        );
      })}
    </ul>
  );
}

/** What is known of a pack, or of one of its instruments. */
export function PackDetailsView({ spot }: { spot: Spot }) {
  const pack = useInstrumentBrowser(({ packs }) => packs[spot.pack]);
  const instrument = useInstrumentBrowser((state) => instrumentAt(state, spot));
  // A pack without a job gives an undefined lookup, hence undefined here, and the queue row is
  // left out. Ended jobs are filtered when drawing.
  const job = useInstrumentBrowser(({ jobs, jobByPack }) => jobs[jobByPack[spot.pack]]);
  // Depends on the pack alone, so going from a pack to one of its sounds doesn't load again. The
  // void keeps the effect from returning a value, which React would take for a cleanup function.
  useEffect(() => void loadPackDetails(spot.pack), [spot.pack]);
  // Must stay below the hooks, which have to run in the same order on every render, even while the
  // pack is not in the store.
  if (!pack) return null;
  const { licenseDetail, knownIssues = [], restrictions, source, homepage, path, terms, tier, userSupplied } = pack;
  // An instrument is judged by its own state, as a pack may be installed in part. This also
  // chooses between the size and download labels and hides the host once the sounds are here.
  const isThere = instrument ? instrument.installed : pack.status.installed;
  const wholeSize = isThere ? pack.installSize : pack.downloadSize;
  // An unknown pack size becomes 0, and the size row is dropped for 0 instead of showing an empty
  // amount.
  const size = instrument ? instrument.size : (wholeSize ?? 0);
  // A pack with one sound is told like that sound.
  const only = pack.instruments?.length === 1 ? pack.instruments[0] : undefined;
  // An instrument's own range wins; a pack's range is shown only if it holds exactly one sound,
  // since several sounds have no common range to tell.
  const range = instrument?.range ?? only?.range;
  const families = instrument ? [instrument.family] : pack.family;
  // Any falsy value hides its row, so conditions can be written straight into the list. For
  // example, the tier row vanishes for a user's own pack, for tier 1, and where terms exist, whose
  // summaries are shown above instead.
  const facts: [string, string | false | undefined | null][] = [
    [tx('类别'), families.map(familyLabel).join(tx('、'))],
    [tx('语言'), pack.languages?.map(languageLabel).join(tx('、'))],
    [tx('音域'), range && `${noteName(range.low)} – ${noteName(range.high)}`],
    [tx('技法'), instrument?.articulations.join(tx('、'))],
    [tx('力度层'), instrument?.velocityLayers?.toString()],
    [tx('乐器'), !instrument && String(pack.instrumentCount)],
    [isThere ? tx('体积') : tx('下载'), size > 0 && sizeText(size)],
    [tx('质量'), (instrument ?? pack).quality === 'draft' && tx('草稿级')],
    [tx('要求'), !userSupplied && tier > 1 && !terms && tierText(tier)],
    [tx('署名'), licenseDetail?.attribution],
    [tx('来源⟨素材⟩'), source.owner || licenseDetail?.authors.join(tx('、'))],
    [tx('来自'), !isThere && source.available && hostedText(source.hosted)],
    [tx('文件夹'), path],
  ];
  const licenseUrl = licenseDetail?.url;
  // Empty when the spot names an entry or the pack has no instrument list yet. The list is drawn
  // only from two sounds on, as a single one is already covered by the pack's own buttons.
  const several = (spot.entry === undefined && pack.instruments) || [];
  // Packs that don't come from the catalog get no verify button.
  const canVerify = isFromCatalog(pack);
  return (
    <div className="mu-lib-details">
      <header>
        <IconButton label={tx('返回')} onClick={() => useInstrumentBrowser.setState({ detail: null })}>
          <ArrowLeft size={15} aria-hidden />
        </IconButton>
        <strong>{instrument?.name ?? packTitle(pack)}</strong>
      </header>
      {pack.picture && <img src={pack.picture} alt="" />}
      {pack.description && <p>{pack.description}</p>}
      <p className="mu-lib-facts">
        <Rights
          tier={tier}
          license={licenseDetail?.label ?? pack.license}
          restrictions={restrictions}
          userSupplied={userSupplied}
        />
      </p>
      {terms && <p className="mu-lib-note">{translated(terms.summaries)}</p>}
      <dl>
        {facts.map(
          ([name, value]) =>
            value && (
              <div key={name}>
                <dt>{name}</dt>
                <dd title={value}>{value}</dd>
              </div>
            ),
        )}
      </dl>
      {knownIssues.length > 0 && (
        <>
          <h4>{tx('已知问题')}</h4>
          <ul>
            {knownIssues.map((issue) => (
              <li key={issue}>{issue}</li>
            ))}
          </ul>
        </>
      )}
      {pack.kind === 'voicebank' && pack.instrumentCount > 1 && <VocalRangeSection pack={pack.id} />}
      {licenseDetail?.text && (
        <details>
          <summary>{tx('条款原文')}</summary>
          <pre>{licenseDetail.text}</pre>
        </details>
      )}
      <p>
        <Verified pack={pack.id} />
      </p>
      {job && !hasEnded(job) && (
        <ul className="mu-lib-queue">
          <JobRow job={job} />
        </ul>
      )}
      {several.length > 1 && <Sounds instruments={several} />}
      <div className="mu-lib-choices">
        {instrument && <UseButton instrument={instrument} />}
        {!job?.error && (
          <InstallButton spot={spot} instrument={spot.entry === undefined ? undefined : instrument} large />
        )}
        {canVerify && (
          <button type="button" className="btn s" onClick={() => void verifyPack(pack.id)}>
            {tx('校验')}
          </button>
        )}
        {isSecure(homepage) && (
          <button type="button" className="btn s" onClick={() => openPage(homepage)}>
            {tx('原作者主页')}
          </button>
        )}
        {isSecure(licenseUrl) && (
          <button type="button" className="btn s" onClick={() => openPage(licenseUrl)}>
            {tx('许可原文')}
          </button>
        )}
      </div>
    </div>
  );
}
