/*
 * Loading this module registers three dialogs and puts the humanize entries in the clip menu; it
 * exports nothing and works by side effect alone.
 */
import './song.css';
import { clipMenu, dialogs } from '../places/index.ts';
import { BlueprintDialog } from './BlueprintDialog.tsx';
import { HistoryDialog } from './HistoryDialog.tsx';
import { HumanizeDialog, humanizeItems } from './HumanizeDialog.tsx';

dialogs.add({ id: 'blueprint', component: BlueprintDialog });
dialogs.add({ id: 'history', component: HistoryDialog });
dialogs.add({ id: 'humanize', component: HumanizeDialog });
clipMenu.add({ id: 'humanize', order: 20, items: humanizeItems });
