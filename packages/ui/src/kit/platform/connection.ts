import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import type { Platform } from './platform.ts';

/** Says so while the page can't reach the main process, and with it no file; else null. */
export function useCutOff(platform: Platform | null): string | null {
  const [isCutOff, setCutOff] = useState(false);
  useEffect(() => platform?.onConnection?.((isConnected) => setCutOff(!isConnected)), [platform]);
  return isCutOff ? tx('窗口和 Lumivane 的主程序断开了') : null;
}
