import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { attempt } from '../../composer/index.ts';

type Request<T> = (agent: NonNullable<Platform['agent']>) => Promise<T>;

/**
 * What the main process says of a setting: first to `read`, then to each change. Nothing until it has answered; a failed
 * change is shown and leaves the last answer.
 */
export function useAnswer<T>(read: Request<T>): [T | undefined, (change: Request<T>) => Promise<boolean>] {
  const agent = useAppStore((app) => app.platform!.agent!);
  const [answer, setAnswer] = useState<T>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once, when the section first shows
  useEffect(() => void read(agent).then(setAnswer, console.warn), [agent]);
  return [answer, (change) => attempt(async () => setAnswer(await change(agent)))];
}
