import { tx } from '@lumivane/core/i18n';
import { aiPages, dialogs, overlays, projectMenu } from '../places/index.ts';
import { capability } from '../session/index.ts';
import { showPanelPage } from '../state/index.ts';
import { BacktrackDialog } from './BacktrackDialog.tsx';
import { PlanKeeper } from './PlanKeeper.tsx';
import { PlanPage } from './PlanPage.tsx';

aiPages.add({ id: 'plan', label: () => tx('方案⟨音乐⟩'), component: PlanPage });
overlays.add({ id: 'plan-keeper', component: PlanKeeper });
dialogs.add({ id: 'backtrack', component: BacktrackDialog });
projectMenu.add({
  id: 'plan',
  order: 11,
  items: () =>
    capability('stages') ? [{ id: 'plan', label: tx('歌曲方案'), run: () => showPanelPage('ai', 'plan') }] : [],
});
