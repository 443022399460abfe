import './markdown.css';

export { type CalloutType, calloutTitle, calloutType } from './callouts.ts';
export { assetUrl, isWholeAddress, useAssetUrl, writtenAssetUrl } from './cards/asset-url.ts';
export { cardMdToHtml } from './cards/card-html.ts';
export { liteMarkdown, liteMarks } from './cards/lite.ts';
export {
  InlineMarkdown,
  type InlineMarkdownProps,
  MarkdownCard,
  type MarkdownCardProps,
} from './cards/markdown-card.tsx';
export { loadsOnClick, withPicturesOnClick } from './cards/web-pictures.ts';
export { decodeAddress, isLocalPath, looksLikeFile, shortUrl } from './chat/addresses.ts';
export { cleanHtml } from './clean.ts';
export { codeSpan, fencedCode } from './code.ts';
export { codeRanges } from './code-ranges.ts';
export { connectMarkdown, type MarkdownPlace, markBroken } from './connect.ts';
export { CopyButton, type CopyButtonProps } from './copy-button.tsx';
export { escapeMarkdown } from './escape.ts';
export { finishMarkdown } from './finish.ts';
export { type Formula, findFormulas } from './formulas.ts';
export { headingName } from './heading-name.ts';
export { type IconName, iconHtml } from './icons.ts';
export { withPlainLineEnds } from './line-ends.ts';
export { MarkdownView, type MarkdownViewProps } from './markdown-view.tsx';
export { propertiesLength } from './properties.ts';
export { type MarkdownOptions, mdToHtml } from './render.ts';
export { closeOpenBlocks, cutOpenMath, repairLastLine, splitStreamBlocks, streamMarkdown } from './streaming/index.ts';
export { svgImageHtml } from './svg/index.ts';
export { linkWebPictures } from './web-pictures.ts';
