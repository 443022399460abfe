import { tx } from '@lumivane/core/i18n';
import { FolderOpen, Library } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from './app-store.ts';
import { Boundary } from './Boundary.tsx';
import { isPlaceRead } from './opening/first-sets.ts';
import { placeName } from './Place.tsx';
import { useViews } from './views.ts';

/** What the window is about: the first view that fits its mode and screen. */
export function MainArea() {
  const [view] = useViews('main');
  const name = useAppStore(placeName);
  return (
    // Takes the focus when it shows something else; see `keepFocusInPage`.
    <main className="main" tabIndex={-1} aria-label={name}>
      {view ? <Boundary key={view.id} view={view} /> : <LibrarySummary />}
    </main>
  );
}

/** Milliseconds after which a phone says what it waits for. */
const LONG = 3000;

/** A phone has only what was read over its line, which may be down. */
function Opening() {
  const isPhone = useAppStore((app) => app.platform?.viaRemote !== undefined);
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), LONG);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div className="empty" role="status">
      {tx('正在打开书库…')}
      {isPhone && isLong && <p>{tx('内容在电脑上，要连上电脑才能读到。连上后会自己打开。')}</p>}
    </div>
  );
}

/** What is known of the open library while nothing can show its contents. */
function LibrarySummary() {
  useAppStore((app) => app.rev);
  const vault = useAppStore((app) => app.vault);
  const isRead = useAppStore(isPlaceRead);
  const name = useAppStore((app) => app.vaultName);
  const platform = useAppStore((app) => app.platform);
  const chooseVault = useAppStore((app) => app.chooseVault);
  const sets = vault?.sets.size ?? 0;
  const cards = vault ? vault.cards.size + vault.heads.size : 0;
  if (!isRead) return <Opening />;
  return (
    <div className="empty">
      <Library size={36} strokeWidth={1.4} aria-hidden />
      <strong>{name}</strong>
      <p>{sets === 0 ? tx('这个书库还是空的。') : tx('书库里有 {sets} 个集合、{cards} 张卡片。', { sets, cards })}</p>
      {platform?.shell === 'desktop' && (
        <button type="button" className="btn s" onClick={() => void chooseVault()}>
          <FolderOpen size={15} aria-hidden />
          {tx('换一个书库位置…')}
        </button>
      )}
    </div>
  );
}
