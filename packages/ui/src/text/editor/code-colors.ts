import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import { tags } from '@lezer/highlight';

/** Colours for code. Markdown itself is styled by what the live preview finds. */
export const codeColors = syntaxHighlighting(
  HighlightStyle.define([
    { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], class: 'tok-keyword' },
    { tag: [tags.string, tags.special(tags.string), tags.regexp], class: 'tok-string' },
    { tag: [tags.number, tags.bool, tags.null, tags.atom], class: 'tok-number' },
    { tag: [tags.comment, tags.docComment], class: 'tok-comment' },
    { tag: [tags.function(tags.variableName), tags.definition(tags.variableName)], class: 'tok-name' },
    { tag: [tags.typeName, tags.className, tags.tagName], class: 'tok-type' },
    // Marks of markdown look like text until the live preview knows what they are.
    { tag: tags.processingInstruction, class: 'tok-mark' },
    { tag: [tags.meta, tags.annotation], class: 'tok-meta' },
  ]),
);
