import type { UpdateInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

/** Tells that only a restart is due. */
export const installedText = ({ latest }: UpdateInfo): string =>
  tx('{v} 版已经装好，重新打开 Lumivane 就能用上', { v: latest });
