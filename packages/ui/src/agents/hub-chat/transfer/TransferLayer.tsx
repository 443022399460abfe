/*
 * A small store holds the key of the one conversation being asked about, so `askWhereTo` works
 * outside React too; closing the dialog clears the key.
 */
import { create } from 'zustand';
import { lazy } from '../../../kit/controls/index.ts';

const TransferDialog = lazy(() => import('./TransferDialog.tsx'));

const useChooser = create<{ key?: string }>(() => ({}));

/** Asks the user where a conversation should go on. */
export const askWhereTo = (key: string): void => useChooser.setState({ key });

export function TransferLayer() {
  const key = useChooser((chooser) => chooser.key);
  return key && <TransferDialog sessionKey={key} onClose={() => useChooser.setState({ key: undefined })} />;
}
