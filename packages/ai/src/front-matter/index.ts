export { type FrontMatter, parseFrontMatter, parseFrontMatterTexts } from './front-matter.ts';
