/*
 * Importing this module hooks the AI chat into the music view, because its top-level calls fill
 * registries that other modules own. The overlay draws nothing and holds a key binding while it is
 * mounted. That key flips the panel state called 'ai', the same id under which the side panel is
 * registered.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { registerChatView } from '../../agents/chat-places/index.ts';
import { registerMessageExtra } from '../../agents/thread/index.ts';
import { takeKey, useAppStore } from '../../frame/app/index.ts';
import { overlays, sidePanels } from '../places/index.ts';
import { showPanel, usePanels } from '../state/index.ts';
import { AutoBar } from './AutoBar.tsx';
import { AutoSwitches } from './AutoSwitches.tsx';
import { ExportedFiles } from './ExportedFiles.tsx';
import { MusicChatPanel } from './MusicChatPanel.tsx';

function Panel({ project }: { project: ProjectClient }) {
  const hasAgent = useAppStore((app) => app.platform?.agent !== undefined);
  if (!hasAgent) return <p className="mu-hint">{tx('浏览器里没有 AI。在应用里可以和它一起写歌。')}</p>;
  return <MusicChatPanel path={project.path} />;
}

/**
 * Outside music mode it returns false and leaves the panel alone; otherwise it flips panels.ai and
 * returns true.
 */
function toggle(): boolean {
  if (useAppStore.getState().mode !== 'music') return false;
  showPanel('ai', !usePanels.getState().panels.ai);
  return true;
}

/** While a song is open, the key of the side panel opens the AI panel. */
function PanelKey() {
  // What takeKey returns becomes the effect's cleanup, and the empty list binds the key once per
  // mount.
  useEffect(() => takeKey('inspector', toggle), []);
  return null;
}

sidePanels.add({ id: 'ai', component: Panel });
overlays.add({ id: 'ai-key', component: PanelKey });
registerChatView('control', { id: 'music-auto', component: AutoSwitches });
registerChatView('bar', { id: 'music-auto', component: AutoBar });
registerMessageExtra({ id: 'music-exports', role: 'assistant', component: ExportedFiles });
