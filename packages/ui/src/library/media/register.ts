/*
 * Loading this module only registers: it ties the player, the subtitle converter and the options
 * page to their kinds, and defers each one's code to a dynamic import that runs when needed.
 */
import { tx } from '@lumivane/core/i18n';
import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerConverter } from '../documents/index.ts';
import { registerReader } from '../reading/index.ts';

registerReader(
  ['audio', 'video'],
  () => tx('播放器'),
  () => import('./MediaPlayer.tsx'),
);
registerConverter(['subtitle'], () => import('./subtitles/transcript.ts'));
registerSettingsSection({
  page: 'reading',
  id: 'SubtitleOptions',
  order: 30,
  component: lazy(async () => ({ default: (await import('./subtitles/SubtitleOptions.tsx')).SubtitleOptions })),
});
