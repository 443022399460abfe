import { tx } from '@lumivane/core/i18n';
import { useEffect, useRef, useState } from 'react';
import { runProjectTool } from '../session/index.ts';

/** Runs an engine tool that takes its time. Whoever leaves the view cancels it. */
export function useToolRun<T>(tool: string) {
  const [progress, setProgress] = useState<number | null>(null);
  const abort = useRef<AbortController | null>(null);
  useEffect(() => () => abort.current?.abort(), []);
  const run = async (args: Record<string, unknown>): Promise<T | undefined> => {
    const controller = new AbortController();
    abort.current = controller;
    setProgress(0);
    const { signal } = controller;
    const reply = await runProjectTool<T>(tool, args, {
      signal,
      onProgress: ({ fraction }) => !signal.aborted && setProgress(fraction),
    });
    if (abort.current === controller) setProgress(null);
    return reply;
  };
  return { run, progress, cancel: () => abort.current?.abort() };
}

export const ToolProgress = ({ progress }: { progress: number | null }) =>
  progress === null ? null : <progress className="mu-mx-progress" value={progress} max={1} aria-label={tx('进度')} />;
