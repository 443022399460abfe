import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { registerConfigContributor } from '../../agents/chat/index.ts';
import { takeKey, useAppStore } from '../../frame/app/index.ts';
import { overlays, sidePanels } from '../places/index.ts';
import { showPanel, usePanels } from '../state/index.ts';
import { MusicChatPanel } from './MusicChatPanel.tsx';

const Panel = ({ project }: { project: ProjectClient }) => <MusicChatPanel path={project.path} />;

function toggle(): boolean {
  if (useAppStore.getState().mode !== 'music') return false;
  showPanel('ai', !usePanels.getState().panels.ai);
  return true;
}

/** While a song is open, the key of the side panel opens the AI panel. */
function PanelKey() {
  useEffect(() => takeKey('inspector', toggle), []);
  return null;
}

sidePanels.add({ id: 'ai', component: Panel });
overlays.add({ id: 'ai-key', component: PanelKey });
registerConfigContributor((_, { music }) => (music ? { music: { path: music } } : undefined));
