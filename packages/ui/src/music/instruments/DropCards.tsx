import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { dismissDrop, dropText, resolveDrop } from './drops.ts';

/** What became of the files and folders that were dropped here. */
export function DropCards() {
  const drops = useInstrumentBrowser((state) => state.drops);
  return drops.map((drop) => {
    const { id, kind, label, name, path } = drop;
    const isOpen = kind === 'unverified' || kind === 'changed' || kind === 'incomplete';
    return (
      <div key={id} className="mu-lib-card" data-kind={kind} role="status">
        <span className="mu-lib-name" title={path}>
          {name ?? label}
        </span>
        <span className="mu-lib-note">{dropText(drop)}</span>
        <IconButton label={tx('关闭')} onClick={() => dismissDrop(id)}>
          <X size={13} aria-hidden />
        </IconButton>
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
          </div>
        )}
      </div>
    );
  });
}
