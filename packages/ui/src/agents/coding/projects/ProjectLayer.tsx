import { useEffect } from 'react';
import { lazy } from '../../../kit/controls/index.ts';
import { useProjectPalette, useVibeStore } from '../../zarize/index.ts';
import { syncCloneJobs } from './clones.ts';

const ProjectPalette = lazy(() => import('./ProjectPalette.tsx'));

/** Follows the clones while Zarize shows, and holds the project palette. */
export default function ProjectLayer() {
  const intent = useProjectPalette((palette) => palette.intent);
  const cloning = useVibeStore(({ projects }) => projects.flatMap((project) => project.cloning ?? []).join());
  // biome-ignore lint/correctness/useExhaustiveDependencies: again whenever other projects are marked
  useEffect(() => void syncCloneJobs(), [cloning]);
  return intent && <ProjectPalette intent={intent} onClose={() => useProjectPalette.setState({ intent: undefined })} />;
}
