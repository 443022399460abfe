export { parseFrontMatter, parseFrontMatterTexts } from './front-matter.ts';
