import { tx } from '@lumivane/core/i18n';
import { StickyNote } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { useCalm } from './use-calm.ts';

const CardEditor = lazy(() => import('./CardEditor.tsx'), PaneWaiting);

/** The side panel's tab of the selected card. */
export function CardInspector() {
  useAppStore((app) => app.rev);
  // Editors take a moment to make; walking through the cards of a map must not wait for each.
  const key = useCalm(useAppStore((app) => app.card));
  // The card may go to another set while somebody writes in it.
  const card = useAppStore(({ vault }) => (key === null ? undefined : vault?.card(vault.presentCard(key))));
  const phone = useAppStore((app) => app.platform?.shell === 'mobile');
  const patch = useAppStore((app) => app.patch);
  if (card) {
    return <CardEditor key={key} card={card} />;
  }
  return (
    <div className="empty">
      <StickyNote size={28} strokeWidth={1.4} aria-hidden />
      <strong>{tx('没有选中卡片')}</strong>
      {phone && <p>{tx('在节点里点一张卡片，或在原文里点一处高亮')}</p>}
      <button type="button" className="btn s" onClick={() => patch({ inspectorOpen: false })}>
        {tx('返回工作区')}
      </button>
    </div>
  );
}
