/*
 * Renders the registered dialog whose id equals the kind held in the panel store. It needs an open
 * project too, and renders nothing for an unknown kind.
 */
import { dialogs } from '../places/index.ts';
import { useMusicSession } from '../session/index.ts';
import { closeMusicDialog, useProducePanel } from '../state/index.ts';

/** The one music dialog that is open. */
export function MusicDialogRouter() {
  const dialog = useProducePanel((panel) => panel.dialog);
  const project = useMusicSession((session) => session.project);
  const entry = dialog && dialogs.all().find(({ id }) => id === dialog.kind);
  if (!dialog || !project || !entry) return null;
  const { component: Dialog } = entry;
  // The key gives each kind fresh state, even where two kinds share a component.
  return <Dialog key={dialog.kind} project={project} dialog={dialog} onClose={closeMusicDialog} />;
}
