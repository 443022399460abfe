import type { BgJob } from '@lumivane/core/channels';
import { useEffect, useReducer, useState } from 'react';
import { agentBridge } from '../place.ts';

/** Reports the background commands of one conversation, or of all, now and after every change. */
export function watchBgJobs(sessionKey: string | undefined, report: (jobs: BgJob[]) => void): () => void {
  const agent = agentBridge();
  if (!agent?.bgJobs) return () => {};
  let wanted = true;
  const ask = () =>
    agent.bgJobs(sessionKey).then(
      (jobs) => wanted && report(jobs),
      () => {},
    );
  void ask();
  const stop = agent.onBgChanged(ask);
  return () => {
    wanted = false;
    stop();
  };
}

const NONE: BgJob[] = [];

/** The commands that a conversation has running. The view is drawn anew every 5 s, so that their times advance. */
export function useBgJobs(sessionKey: string): BgJob[] {
  const [known, setKnown] = useState({ sessionKey, jobs: NONE });
  const [, tick] = useReducer((count: number) => count + 1, 0);
  const jobs = known.sessionKey === sessionKey ? known.jobs : NONE;
  const any = jobs.length > 0;
  useEffect(
    () => watchBgJobs(sessionKey, (all) => setKnown({ sessionKey, jobs: all.filter(({ running }) => running) })),
    [sessionKey],
  );
  useEffect(() => {
    if (!any) return;
    const timer = setInterval(tick, 5000);
    return () => clearInterval(timer);
  }, [any]);
  return jobs;
}
