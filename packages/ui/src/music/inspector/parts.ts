/*
 * Registers the inspector panel, its sections and the shaping dialog as a side effect of being
 * imported. The dialog's id, 'expression', is also the name ShapeDialog gives its window.
 */
import { dialogs, inspectorSections, sidePanels } from '../places/index.ts';
import { VoicebankSection } from '../singers/index.ts';
import { DiffSingerSection } from './DiffSingerSection.tsx';
import { ExpressionSection } from './ExpressionSection.tsx';
import { Inspector } from './Inspector.tsx';
import { ShapeDialog } from './ShapeDialog.tsx';

sidePanels.add({ id: 'inspector', component: Inspector });
inspectorSections.add({ id: 'voicebank', order: 20, component: VoicebankSection });
inspectorSections.add({ id: 'diffsinger', order: 30, component: DiffSingerSection });
inspectorSections.add({ id: 'shape', order: 50, component: ExpressionSection });
dialogs.add({ id: 'expression', component: ShapeDialog });
