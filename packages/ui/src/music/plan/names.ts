import { getLang } from '@lumivane/core/i18n';
import type { Texts } from '@lumivane/core/music';

/** A text that the engine gives in both languages. */
export const named = ({ zh, en }: Texts): string => (getLang() === 'zh' ? zh : en);
