import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { useProjectStatus } from '../mirror/index.ts';
import { useMissingCapability } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';
import { loadBrief } from './brief.ts';
import { refreshStage } from './stages.ts';
import { hasUnsaved } from './unsaved.ts';

/** Brings what was typed last into the song's file, also when the plan isn't shown; and follows the stage for all views. */
export function PlanKeeper({ project }: { project: ProjectClient }) {
  const missing = useMissingCapability('stages');
  // Not at once when the engine has started anew: it must have opened the song again.
  const ready = useProjectStatus(project) === 'ready';
  useEffect(() => {
    useProducePanel.setState({ refreshStage });
    return () => useProducePanel.setState({ refreshStage: null, orch: null });
  }, []);
  useEffect(() => {
    if (missing !== null || !ready) return;
    void refreshStage();
    if (hasUnsaved(project.path)) void loadBrief();
  }, [project, missing, ready]);
  return null;
}
