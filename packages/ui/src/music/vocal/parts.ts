import './vocal.css';
import { dialogs, insertLabels, rollParts } from '../places/index.ts';
import { ampInsertLabel } from '../singers/index.ts';
import { OperatorDialog, OperatorMenu } from './operators/OperatorMenu.tsx';
import { followPhonemeLane } from './phonemes/choice.ts';
import { PhonemeLane } from './phonemes/PhonemeLane.tsx';
import { RapDialog } from './rap/RapDialog.tsx';
import { RapPitchDialog } from './rap/RapPitchDialog.tsx';

insertLabels.add({ id: 'amps', label: ({ node, record }) => ampInsertLabel(node, record) });
rollParts.add({ id: 'operators', where: 'picker', component: OperatorMenu });
rollParts.add({ id: 'phonemes', where: 'lane', component: PhonemeLane });
dialogs.add({ id: 'operator', component: OperatorDialog });
dialogs.add({ id: 'rap', component: RapDialog });
dialogs.add({ id: 'rap-pitch', component: RapPitchDialog });
followPhonemeLane();
