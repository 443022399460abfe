import { create } from 'zustand';
import type { CardText } from '../../cards/index.ts';

/** The text of a card that is edited on the canvas, one at a time. */
export const useEditedText = create<{ node: string | null; text: CardText | null }>()(() => ({
  node: null,
  text: null,
}));

export const editText = (node: string, text: CardText): void => useEditedText.setState({ node, text });
