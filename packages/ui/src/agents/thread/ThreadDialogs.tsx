/*
 * Picks the dialog for the kind of request it is given, and closes each of them by setting the
 * shared dialog state to null.
 */
import { ContextInspector } from './context/ContextInspector.tsx';
import { FileDialog } from './media/FileDialog.tsx';
import { showThreadDialog, type ThreadDialog } from './open.ts';
import './thread.css';
import { TurnDiffDialog } from './turns/TurnDiffDialog.tsx';

const close = () => showThreadDialog(null);

export default function ThreadDialogs({ dialog }: { dialog: ThreadDialog }) {
  switch (dialog.kind) {
    case 'file':
      // Keyed by path, so that another file starts with fresh state.
      return <FileDialog key={dialog.path} {...dialog} onClose={close} />;
    case 'turn':
      return <TurnDiffDialog {...dialog} onClose={close} />;
    case 'context':
      return <ContextInspector {...dialog} onClose={close} />;
  }
}
