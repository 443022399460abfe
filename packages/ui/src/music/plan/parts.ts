/*
 * Adds the song plan to the app's registries as a side effect of being imported, so the page,
 * keeper, dialog and menu entries are there only once this module has run.
 */
import { tx } from '@lumivane/core/i18n';
import { aiPages, dialogs, overlays, projectMenu } from '../places/index.ts';
import { capability } from '../session/index.ts';
import { openMusicDialog, showPanelPage, useProducePanel } from '../state/index.ts';
import { BacktrackDialog } from './BacktrackDialog.tsx';
import { PlanKeeper } from './PlanKeeper.tsx';
import { PlanPage } from './PlanPage.tsx';
import { earlierStages } from './stages.ts';

aiPages.add({ id: 'plan', label: () => tx('方案⟨音乐⟩'), component: PlanPage });
overlays.add({ id: 'plan-keeper', component: PlanKeeper });
dialogs.add({ id: 'backtrack', component: BacktrackDialog });
projectMenu.add({
  id: 'plan',
  order: 11,
  items: () => {
    if (!capability('stages')) return [];
    // Read through `getState` because this is no component. At the first or an unknown stage the
    // list is empty and the entry is left out.
    const canGoBack = earlierStages(useProducePanel.getState().orch?.stage).length > 0;
    return [
      { id: 'plan', label: tx('歌曲方案'), run: () => showPanelPage('ai', 'plan') },
      ...(canGoBack
        ? [{ id: 'backtrack', label: tx('退回前面的阶段…'), run: () => openMusicDialog({ kind: 'backtrack' }) }]
        : []),
    ];
  },
});
