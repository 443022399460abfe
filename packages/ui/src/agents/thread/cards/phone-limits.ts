import { tx } from '@lumivane/core/i18n';

// What the computer takes from no phone, or not from this one, when an outside shell asks.

export const noShells = (): string => tx('Corvash 的工具要在电脑上给这台设备打开「批 Corvash 工具」才能在手机上批');
export const onlyOnce = (): string => tx('「本对话都允许」和规则只能在电脑上设');
