/*
 * Keeps the last list of automatable parameters for each strip of each project in one store,
 * filled by the hook and read without React through cachedAutomatableParams. Both give null until
 * a first answer has come.
 */
import type { AutomatableParam } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { create } from 'zustand';
import { useRow } from '../../mirror/index.ts';

/** What the engine lists for each strip, as last heard. */
const useLists = create<Record<string, readonly AutomatableParam[]>>()(() => ({}));

const keyOf = (project: ProjectClient, strip: string) => `${project.path}/${strip}`;

export const cachedAutomatableParams = (project: ProjectClient, strip: string): readonly AutomatableParam[] | null =>
  useLists.getState()[keyOf(project, strip)] ?? null;

/** The same, asked anew whenever the strip's effects change. */
export function useAutomatableParams(project: ProjectClient, strip: string): readonly AutomatableParam[] | null {
  const key = keyOf(project, strip);
  const inserts = useRow(project.mirror, 'strips', strip)?.inserts;
  useEffect(() => {
    // With no inserts, a list already heard is used again. Otherwise a new `inserts` object asks
    // anew, and a failed request leaves the earlier list standing.
    if (!inserts && cachedAutomatableParams(project, strip)) return;
    project.automatableParams(strip).then(
      (list) => useLists.setState({ [keyOf(project, strip)]: list }),
      () => {},
    );
  }, [project, strip, inserts]);
  return useLists((lists) => lists[key]) ?? null;
}
