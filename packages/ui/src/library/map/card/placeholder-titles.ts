import { tx } from '@lumivane/core/i18n';

/** The title of a card that was added in a tree, until it gets one. */
export const newNodeTitle = (): string => tx('新节点');
/** The title of a card that was put on the empty canvas, until it gets one. */
export const newTopicTitle = (): string => tx('新主题');

/** As every language of the interface has them: a synced card may come from a computer in another one. */
const TITLES = `
  新节点, 新主题, New card, New topic, Neue Karte, Neues Thema, Nouvelle fiche, Nouveau sujet, Nueva tarjeta, Nuevo tema
  Nuova scheda, Nuovo argomento, Novo cartão, Novo tópico, Новая карточка, Новая тема
  新しいカード, 新しいトピック, 새 카드, 새 주제`
  .trim()
  .split(/,? *[,\n] */);

/** Whether a title only says that the card is new. */
export const isPlaceholderTitle = (title: string): boolean => TITLES.includes(title);
