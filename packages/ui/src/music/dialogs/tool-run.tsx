/*
 * Runs one long engine tool for a view and turns its progress and outcome into state that a bar or
 * an alert can show. Each run puts its own abort controller in a ref, which cancel and unmounting
 * abort. The hook's `progress` and `failure` feed `ToolProgress`, where progress wins over a
 * failure.
 */
import { tx } from '@lumivane/core/i18n';
import type { MusicToolReply } from '@lumivane/core/music';
import { useEffect, useRef, useState } from 'react';
import { tryProjectTool, unansweredText } from '../session/index.ts';

/** Runs an engine tool that takes its time. Whoever leaves the view cancels it. */
export function useToolRun<Name extends string>(tool: Name) {
  const [progress, setProgress] = useState<number | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const abort = useRef<AbortController | null>(null);
  useEffect(() => () => abort.current?.abort(), []);
  const run = async (args: Record<string, unknown>): Promise<MusicToolReply<Name> | undefined> => {
    const controller = new AbortController();
    abort.current = controller;
    setProgress(0);
    setFailure(null);
    const { signal } = controller;
    const answer = await tryProjectTool(tool, args, {
      signal,
      // A report that arrives after a cancel is dropped, so it can't bring back a bar that has
      // been cleared.
      onProgress: ({ fraction }) => !signal.aborted && setProgress(fraction),
    });
    // A later run has replaced this one and owns the state now, so this answer is discarded.
    if (abort.current !== controller) return undefined;
    setProgress(null);
    if (answer?.ok) return answer.r;
    // A cancelled run ends without an alert.
    if (!signal.aborted) setFailure(answer?.message ?? unansweredText());
    return undefined;
  };
  return { run, progress, failure, cancel: () => abort.current?.abort() };
}

/** How far a tool is, or why it failed. */
export function ToolProgress({ progress, failure }: Pick<ReturnType<typeof useToolRun>, 'progress' | 'failure'>) {
  if (progress !== null)
    return <progress className="mu-mx-progress" value={progress} max={1} aria-label={tx('进度')} />;
  return failure === null ? null : (
    <p className="mu-dl-warn" role="alert">
      {failure}
    </p>
  );
}
