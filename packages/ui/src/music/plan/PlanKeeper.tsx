import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { useMissingCapability } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';
import { loadBrief } from './brief.ts';
import { refreshStage } from './stages.ts';
import { hasUnsaved } from './unsaved.ts';

/** Brings what was typed last into the song's file, also when the plan isn't shown; and follows the stage for all views. */
export function PlanKeeper({ project }: { project: ProjectClient }) {
  const missing = useMissingCapability('stages');
  useEffect(() => {
    if (missing !== null) return undefined;
    useProducePanel.setState({ refreshStage });
    void refreshStage();
    if (hasUnsaved(project.path)) void loadBrief();
    return () => useProducePanel.setState({ refreshStage: null, orch: null });
  }, [project, missing]);
  return null;
}
