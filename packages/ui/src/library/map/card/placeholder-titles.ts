import { tx } from '@lumivane/core/i18n';

/** The title of a card that was added in a tree, until it gets one. */
export const newNodeTitle = (): string => tx('新节点');
/** The title of a card that was put on the empty canvas, until it gets one. */
export const newTopicTitle = (): string => tx('新主题');

/** Whether a title only says that the card is new, in Chinese or in the interface's language. */
export const isPlaceholderTitle = (title: string): boolean =>
  ['新节点', '新主题', newNodeTitle(), newTopicTitle()].includes(title);
