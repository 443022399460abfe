import './song.css';
import { clipMenu, dialogs } from '../places/index.ts';
import { BacktrackDialog } from './BacktrackDialog.tsx';
import { BlueprintDialog } from './BlueprintDialog.tsx';
import { HistoryDialog } from './HistoryDialog.tsx';
import { HumanizeDialog, humanizeItems } from './HumanizeDialog.tsx';

dialogs.add({ id: 'blueprint', component: BlueprintDialog });
dialogs.add({ id: 'history', component: HistoryDialog });
dialogs.add({ id: 'humanize', component: HumanizeDialog });
dialogs.add({ id: 'backtrack', component: BacktrackDialog });
clipMenu.add({ id: 'humanize', order: 20, items: humanizeItems });
