/*
 * Draws the toolbar above a web reading: moving through the page's history, reloading or stopping,
 * going back to the kept link, searching and translating. Its state comes from two stores, the
 * page's for address and loading, and the reading's for where the link landed. Clicks go straight
 * to the page, except for the search, which the parent opens or closes.
 */
import { tx } from '@lumivane/core/i18n';
import { ArrowLeft, ArrowRight, Globe, House, RotateCw, Search, X } from 'lucide-react';
import { useStore } from 'zustand';
import { setAppMode } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { bareAddress } from '../addresses/index.ts';
import { openTab } from '../tabs/index.ts';
import { PageTranslateButton } from '../translation/index.ts';
import type { WebReading } from './web-reading.ts';

export function WebToolbar({ reading, onFind }: { reading: WebReading; onFind(): void }) {
  const { page, address } = reading;
  const { url, loading, canBack, canForward } = useStore(page.store);
  // The landing is empty until the first document is ready. Before that, a redirect would make the
  // link look left behind, so the button that leads home waits.
  const hasLanded = useStore(reading.store, ({ landing }) => landing !== '');
  // Opens what is shown now, which may be another page than the kept link.
  const openInBrowser = () => {
    openTab(url);
    setAppMode('browser');
  };
  return (
    <div className="web-toolbar" role="toolbar" aria-label={tx('阅读工具条')} aria-busy={loading}>
      <IconButton label={tx('网页后退')} disabled={!canBack} onClick={() => page.order({ go: -1 })}>
        <ArrowLeft size={16} aria-hidden />
      </IconButton>
      <IconButton
        label={tx('网页前进')}
        className="web-wide"
        disabled={!canForward}
        onClick={() => page.order({ go: 1 })}
      >
        <ArrowRight size={16} aria-hidden />
      </IconButton>
      <IconButton
        label={loading ? tx('停止加载') : tx('刷新网页')}
        onClick={() => (loading ? page.order({ stop: true }) : page.reload())}
      >
        {loading ? <X size={16} aria-hidden /> : <RotateCw size={16} aria-hidden />}
      </IconButton>
      {hasLanded && !reading.isHome() && (
        <IconButton label={tx('回到存下的网页')} onClick={() => page.load(address)}>
          <House size={16} aria-hidden />
        </IconButton>
      )}
      <span className="web-reader-address" title={url}>
        {bareAddress(url)}
      </span>
      <IconButton label={tx('在网页里查找')} onClick={onFind}>
        <Search size={16} aria-hidden />
      </IconButton>
      <PageTranslateButton page={page} />
      <IconButton label={tx('在浏览器模式里打开')} onClick={openInBrowser}>
        <Globe size={16} aria-hidden />
      </IconButton>
    </div>
  );
}
