/*
 * Shows a card for each dropped file or folder, saying what it was taken for and what can be done
 * with it. The cards come from the drops in the browser store, and the buttons answer through
 * dismissDrop and resolveDrop by the drop's id. A recognized pack gets an install button, while an
 * undecided drop offers to be mounted as the user's own library.
 */
import { translated, tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { type Drop, useInstrumentBrowser } from './browser.ts';
import { dismissDrop, dropText, resolveDrop } from './drops.ts';
import { InstallButton } from './InstallButton.tsx';
import { isSecure, openPage } from './port.ts';
import { Rights } from './rights.tsx';

function DropCard({ drop }: { drop: Drop }) {
  // Lookalikes are optional, and the empty default lets the list below be mapped without a check.
  const { id, kind, label, name, path, pack, homepage, resembles = [] } = drop;
  // Follows the latest job of the recognized pack, so the card's note changes to installed by
  // itself once that job is done. A drop without a pack is never looked up.
  const isInstalled = useInstrumentBrowser(
    ({ jobs, jobByPack }) => pack !== undefined && jobs[jobByPack[pack]]?.state === 'done',
  );
  // These three kinds still await a decision. They can all be mounted, but installing anyway is
  // offered for 'unverified' alone, and the homepage just when isSecure accepts its address.
  const isOpen = kind === 'unverified' || kind === 'changed' || kind === 'incomplete';
  return (
    <div className="mu-lib-card" data-kind={kind} role="status">
      <span className="mu-lib-name" title={path}>
        {name ?? label}
      </span>
      <span className="mu-lib-note">{kind === 'recognized' && isInstalled ? tx('已安装') : dropText(drop)}</span>
      {kind === 'recognized' && pack && <InstallButton spot={{ pack }} />}
      <IconButton label={tx('关闭')} onClick={() => dismissDrop(id)}>
        <X size={13} aria-hidden />
      </IconButton>
      {resembles.map((one) => (
        <div key={one.pack} className="mu-lib-choices">
          <button
            type="button"
            className="mu-lib-link"
            onClick={() => useInstrumentBrowser.setState({ view: 'browse', detail: { pack: one.pack } })}
          >
            {tx('像 {name}', { name: translated(one.name) })}
          </button>
          <Rights tier={one.tier} license={one.license} />
        </div>
      ))}
      {isOpen && (
        <div className="mu-lib-choices">
          {kind === 'unverified' && (
            <button type="button" className="btn s" onClick={() => void resolveDrop(id, 'install')}>
              {tx('仍然安装')}
            </button>
          )}
          <button type="button" className="btn s" onClick={() => void resolveDrop(id, 'mount')}>
            {tx('当作我的音色库')}
          </button>
          {isSecure(homepage) && (
            <button type="button" className="btn s" onClick={() => openPage(homepage)}>
              {tx('原作者主页')}
            </button>
          )}
        </div>
      )}
    </div>
  );
}

/** What became of the files and folders that were dropped here. */
export function DropCards() {
  const drops = useInstrumentBrowser((state) => state.drops);
  if (drops.length === 0) return null;
  return (
    <div className="mu-lib-drops">
      {drops.map((drop) => (
        <DropCard key={drop.id} drop={drop} />
      ))}
    </div>
  );
}
