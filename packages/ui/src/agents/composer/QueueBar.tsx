import {
  isOthers,
  isQueuePaused,
  promoteQueued,
  resumeQueue,
  unqueueMessage,
  useSession,
  withdrawQueued,
} from '../chat/index.ts';
import { focusComposer } from '../thread/index.ts';
import { QueueList } from './QueueList.tsx';

/** What was typed during the turn and has not reached the model yet. */
export function QueueBar({ sessionKey }: { sessionKey: string }) {
  const typed = useSession(sessionKey, (session) => session.queued).filter(({ auto }) => !auto);
  const paused = useSession(sessionKey, isQueuePaused);
  const items = typed.map(({ id, text, mode, promoting, images = [], files = [], notes = [] }) => ({
    id,
    text,
    attached: images.length + files.length + notes.length,
    steers: mode === 'steer',
    ...(promoting && { push: 'busy' as const }),
    ...(paused && { push: 'none' as const }),
  }));
  return (
    <QueueList
      items={items}
      onPush={({ id }) => {
        void promoteQueued(sessionKey, id);
        focusComposer(sessionKey);
      }}
      onEdit={({ id }) => {
        void withdrawQueued(sessionKey, id);
        focusComposer(sessionKey);
      }}
      // What somebody else has written is not for this one to throw away.
      onDrop={({ id }) => void (isOthers(sessionKey, id) ? withdrawQueued : unqueueMessage)(sessionKey, id)}
      onResume={paused ? () => void resumeQueue(sessionKey) : undefined}
    />
  );
}
