/*
 * Registers four dialogs and the motifs library page as a side effect of being imported, so the
 * import has to run before one of these ids is looked up.
 */
import { tx } from '@lumivane/core/i18n';
import { dialogs, libraryPages } from '../places/index.ts';
import { AnalyzeDialog } from './AnalyzeDialog.tsx';
import { AudioToolDialog } from './AudioToolDialog.tsx';
import { MotifDialog } from './MotifDialog.tsx';
import { MotifsPage } from './MotifsPage.tsx';
import { TransitionsDialog } from './TransitionsDialog.tsx';

dialogs.add({ id: 'analyze', component: AnalyzeDialog });
dialogs.add({ id: 'audioTool', component: AudioToolDialog });
dialogs.add({ id: 'fx', component: TransitionsDialog });
dialogs.add({ id: 'motif', component: MotifDialog });
libraryPages.add({ id: 'motifs', order: 20, label: () => tx('动机'), component: MotifsPage });
