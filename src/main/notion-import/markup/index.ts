export { notionMarkdown } from './blocks.ts';
export { attribute, notionId, pageAddress, unwrap } from './elements.ts';
export { link, type Resolver } from './inline.ts';
export { type Media, propertyValue, scanNotionPage } from './scan.ts';
