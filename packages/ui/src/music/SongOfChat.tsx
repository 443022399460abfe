import { useSession } from '../agents/chat/index.ts';
import { lazy } from '../kit/controls/index.ts';

const SongButton = lazy(async () => ({ default: (await import('./index.ts')).SongButton }));

/** Of conversations about a song only, so that no other loads music mode. */
export default function SongOfChat({ sessionKey }: { sessionKey: string }) {
  const path = useSession(sessionKey, ({ music }) => music);
  return path ? <SongButton path={path} /> : null;
}
