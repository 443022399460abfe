import { lazy } from '../../kit/controls/index.ts';
import { useApprovalList } from '../chat/index.ts';
import { useThreadDialog } from './open.ts';

const ApprovalDock = lazy(() => import('./cards/ApprovalDock.tsx'));
const ThreadDialogs = lazy(() => import('./ThreadDialogs.tsx'));

/** What conversations lay over the page. Nothing of it loads before it is needed. */
export default function ThreadLayer() {
  const waiting = useApprovalList(({ list }) => list.length > 0);
  const dialog = useThreadDialog((state) => state.dialog);
  return (
    <>
      {waiting && <ApprovalDock />}
      {dialog && <ThreadDialogs dialog={dialog} />}
    </>
  );
}
