/*
 * Picks which mix dialog is on screen from the dialog record in the shared mix state. Its kind
 * selects the component, and the strip or target stored beside it is passed on as props.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { closeMixDialog, useMixDialog } from '../../state/index.ts';
import { GoalsDialog } from './GoalsDialog.tsx';
import { MixHandbook } from './MixHandbook.tsx';
import { NewBusDialog } from './NewBusDialog.tsx';
import { ReverbDialog } from './ReverbDialog.tsx';
import { SectionDialog } from './SectionDialog.tsx';
import { VocalDialog } from './VocalDialog.tsx';

/** The one open dialog about the mix. */
export function MixDialogs({ project }: { project: ProjectClient }) {
  const dialog = useMixDialog((mix) => mix.dialog);
  switch (dialog?.kind) {
    case 'bus':
      return <NewBusDialog />;
    case 'reverb':
      // The key remounts the dialog when another strip is chosen, so form values and replies held
      // in its state don't carry over.
      return <ReverbDialog key={dialog.strip} project={project} strip={dialog.strip} />;
    case 'vocal':
      return <VocalDialog key={dialog.strip} project={project} strip={dialog.strip} />;
    case 'section':
      return <SectionDialog project={project} target={dialog.target} onClose={closeMixDialog} />;
    case 'goals':
      return <GoalsDialog />;
    case 'handbook':
      return <MixHandbook project={project} />;
    default:
      return null;
  }
}
