/*
 * Announces the music mode to the app shell: its view, settings, start step and chat additions.
 * The screen and the settings sections are imported lazily, so the shell can register them without
 * loading their code. Whether they show depends on the app state, which the start step keeps up to
 * date with the engine's status.
 */
import { tx } from '@lumivane/core/i18n';
import { Music } from 'lucide-react';
import { registerChatView, registerDraftContext } from '../agents/chat-places/index.ts';
import {
  type AppState,
  registerMode,
  registerSettingsPage,
  registerSettingsSection,
  registerStartStep,
  registerView,
  useAppStore,
} from '../frame/app/index.ts';
import { lazy, PaneWaiting } from '../kit/controls/index.ts';

const label = () => tx('音乐');
const hasMusic = ({ platform, musicOn, musicOk }: AppState) => musicOn && musicOk && platform?.music !== undefined;

/**
 * Kept outside load so that the draft context, which cannot wait, can read it; until the screen
 * has been loaded it contributes nothing.
 */
let loaded: typeof import('./index.ts') | undefined;
async function load() {
  loaded ??= await import('./index.ts');
  return loaded;
}

registerMode({ id: 'music', label, icon: Music, when: hasMusic });
registerView('main', {
  id: 'music',
  label,
  component: lazy(async () => ({ default: (await load()).MusicScreen }), PaneWaiting),
  // The mode can still be music after music was switched off or became unavailable, so both are
  // checked.
  when: (app) => app.mode === 'music' && hasMusic(app),
});

registerSettingsPage({ id: 'music', label, icon: Music, order: 28 });
registerSettingsSection({
  page: 'music',
  id: 'music-library',
  component: lazy(() => import('./instruments/LibrarySettings.tsx')),
  when: hasMusic,
});

registerSettingsSection({
  page: 'music',
  id: 'music-separation',
  component: lazy(() => import('./separation/RegistrySettings.tsx')),
  when: hasMusic,
});

registerSettingsSection({
  page: 'music',
  id: 'music-stream',
  component: lazy(() => import('./interop/StreamSettings.tsx')),
  when: hasMusic,
});

/** Asking for the engine's state starts nothing. */
registerStartStep('start', ({ music }) => {
  if (!music) return undefined;
  // The first answer and later status events go the same way.
  const follow = (status: { available: boolean }) => useAppStore.setState({ musicOk: status.available });
  music.status().then(follow, () => {});
  return music.onStatus(follow);
});

registerChatView('header', { id: 'song', component: lazy(() => import('./SongOfChat.tsx')) });
registerDraftContext(() => (useAppStore.getState().mode === 'music' ? loaded?.musicContextText() : undefined));
