/*
 * Drives the editor's server for one folder and reports how far it has come. Status, which is what
 * the computer knows, and stage, which is what this tab is doing, are kept apart. A status that
 * turns usable triggers a start, and each start ends by asking for the status again, so the log
 * and the recent folders stay current.
 */
import type { CodingStatus } from '@lumivane/core/channels';
import { useCallback, useEffect, useRef, useState } from 'react';
import { cleanErrorText } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { attempt } from '../../composer/index.ts';

export type Coding = NonNullable<Platform['coding']>;

type Stage =
  { is: 'idle' | 'starting' | 'exited' } | { is: 'shown'; address: string } | { is: 'failed'; error: string };

const LOG_LINES = 40;

/** Keeps the editor's server showing a folder, as soon as the editor is installed and its terms are accepted. */
export function useEditor(coding: Coding, folder: string | null) {
  const [status, setStatus] = useState<CodingStatus>();
  const [stage, setStage] = useState<Stage>({ is: 'idle' });
  // Counts the starts, so that an overtaken one can tell that it is out of date.
  const latestStart = useRef(0);
  const refresh = useCallback(() => coding.status().then(setStatus, console.warn), [coding]);

  const start = useCallback(
    async (restart = false) => {
      const turn = ++latestStart.current;
      setStage({ is: 'starting' });
      let reached: Stage;
      try {
        if (restart) await coding.restart();
        reached = { is: 'shown', address: await coding.start({ folder }) };
      } catch (error) {
        reached = { is: 'failed', error: cleanErrorText(error) };
      }
      // If folder A starts as turn 1 and folder B as turn 2, a late answer for A finds 2 here and
      // is dropped. Otherwise it would put A's address in B's place.
      if (turn === latestStart.current) setStage(reached);
      await refresh();
    },
    [coding, folder, refresh],
  );

  useEffect(() => {
    void refresh();
    window.addEventListener('focus', refresh);
    const stop = coding.on({
      // Lines that come before the first status have nowhere to go and are passed over.
      log: (line) => setStatus((now) => now && { ...now, log: [...now.log, line].slice(-LOG_LINES) }),
      // A restart ends the old server while the stage is `starting`, and that exit must not look
      // like a crash.
      exit: () => setStage((now) => (now.is === 'shown' ? { is: 'exited' } : now)),
    });
    return () => {
      window.removeEventListener('focus', refresh);
      stop();
    };
  }, [coding, refresh]);

  const usable = !!status?.cli && status.accepted;
  // `start` is a new function for each folder, so a change of folder starts again, too.
  useEffect(() => {
    if (usable) void start();
  }, [usable, start]);

  /** The start that follows from the new status waits for the same server. */
  function accept(): void {
    void attempt(() => coding.start({ accept: true, folder }));
    void refresh();
  }

  return { status, stage, usable, refresh, start, accept };
}
