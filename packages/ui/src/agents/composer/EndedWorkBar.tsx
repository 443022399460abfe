import { tx } from '@lumivane/core/i18n';
import { CirclePause } from 'lucide-react';
import { endedWork } from '../chat/index.ts';
import { Pill } from './Pill.tsx';

/** Tells what ran in the background until the application ended. */
export function EndedWorkBar({ sessionKey }: { sessionKey: string }) {
  const names = endedWork((all) => all[sessionKey]);
  if (!names) return null;
  return <Pill icon={CirclePause}>{tx('后台的工作随应用一起结束了：{names}', { names: names.join(tx('、')) })}</Pill>;
}
