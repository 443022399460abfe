/*
 * Registers the separation dialog under the id `separate` on import.
 */
import { dialogs } from '../places/index.ts';
import { SeparationDialog } from './SeparationDialog.tsx';

dialogs.add({ id: 'separate', component: SeparationDialog });
