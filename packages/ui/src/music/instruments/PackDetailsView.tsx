import { tx } from '@lumivane/core/i18n';
import { ArrowLeft } from 'lucide-react';
import { useEffect } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { familyLabel, languageLabel } from '../sounds/index.ts';
import { assignInstrument, unusable } from './assign.ts';
import { instrumentAt, type Spot, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { InstallButton } from './InstallButton.tsx';
import { restrictionText } from './LibraryDialogs.tsx';
import { loadPackDetails } from './library.ts';
import { isBuiltIn, isSecure } from './pack-menu.ts';
import { libraryBridge } from './port.ts';
import { VocalRangeSection } from './VocalRangeSection.tsx';
import { repairPack, useVerifying, verifyPack } from './verify.ts';

const NOTES = ['C', 'C♯', 'D', 'D♯', 'E', 'F', 'F♯', 'G', 'G♯', 'A', 'A♯', 'B'];
const noteName = (pitch: number) => `${NOTES[pitch % 12]}${Math.floor(pitch / 12) - 1}`;

function Verified({ pack }: { pack: string }) {
  const check = useVerifying((state) => (state.check?.pack === pack ? state.check : null));
  if (!check) return null;
  if (check.state === 'running') return <p role="status">{tx('校验中')}</p>;
  if (check.state === 'failed') return <p role="status">{libraryErrorText(check.error)}</p>;
  const { missing, corrupted } = check;
  if (missing + corrupted === 0) return <p role="status">{tx('完好')}</p>;
  return (
    <p role="status">
      {tx('缺 {a} 个、坏 {b} 个', { a: missing, b: corrupted })}
      <button type="button" className="btn s" onClick={() => void repairPack(pack)}>
        {tx('修复')}
      </button>
    </p>
  );
}

/** What is known of a pack, or of one of its instruments. */
export function PackDetailsView({ spot }: { spot: Spot }) {
  const pack = useInstrumentBrowser(({ packs }) => packs[spot.pack]);
  const instrument = useInstrumentBrowser((state) => instrumentAt(state, spot));
  useEffect(() => void loadPackDetails(spot.pack), [spot.pack]);
  if (!pack) return null;
  const { licenseDetail, knownIssues = [], restrictions, source, homepage, path, status } = pack;
  const size = instrument ? instrument.size : (pack.installSize ?? 0);
  // A pack with one sound is told like that sound.
  const only = pack.instruments?.length === 1 ? pack.instruments[0] : undefined;
  const range = instrument?.range ?? only?.range;
  const families = instrument ? [instrument.family] : pack.family;
  const facts: [string, string | false | undefined | null][] = [
    [tx('类别'), families.map(familyLabel).join(tx('、'))],
    [tx('语言'), pack.languages?.map(languageLabel).join(tx('、'))],
    [tx('音域'), range && `${noteName(range.low)} – ${noteName(range.high)}`],
    [tx('技法'), instrument?.articulations.join(tx('、'))],
    [tx('力度层'), instrument?.velocityLayers?.toString()],
    [tx('乐器'), !instrument && String(pack.instrumentCount)],
    [tx('体积'), size > 0 && sizeText(size)],
    [tx('许可'), licenseDetail?.label ?? pack.license],
    [tx('限制'), restrictions.map(restrictionText).join(tx('、'))],
    [tx('署名'), licenseDetail?.attribution],
    [tx('来源'), source.owner],
    [tx('文件夹'), path],
  ];
  const licenseUrl = licenseDetail?.url;
  const canVerify = status.installed && !pack.userSupplied && !isBuiltIn(pack.id);
  return (
    <div className="mu-lib-details">
      <header>
        <IconButton label={tx('返回')} onClick={() => useInstrumentBrowser.setState({ detail: null })}>
          <ArrowLeft size={15} aria-hidden />
        </IconButton>
        <strong>{instrument?.name ?? pack.name}</strong>
      </header>
      {pack.picture && <img src={pack.picture} alt="" />}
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
      <Verified pack={pack.id} />
      <div className="mu-lib-choices">
        {instrument && unusable(instrument) === null && (
          <button type="button" className="btn p" onClick={() => void assignInstrument(instrument, 'auto')}>
            {tx('用到工程里')}
          </button>
        )}
        <InstallButton spot={spot} instrument={spot.entry === undefined ? undefined : instrument} />
        {canVerify && (
          <button type="button" className="btn s" onClick={() => void verifyPack(pack.id)}>
            {tx('校验')}
          </button>
        )}
        {isSecure(homepage) && (
          <button type="button" className="btn s" onClick={() => void libraryBridge()?.openUrl(homepage)}>
            {tx('原作者主页')}
          </button>
        )}
        {isSecure(licenseUrl) && (
          <button type="button" className="btn s" onClick={() => void libraryBridge()?.openUrl(licenseUrl)}>
            {tx('许可原文')}
          </button>
        )}
      </div>
    </div>
  );
}
