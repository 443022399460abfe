/*
 * Turns one page into a PNG, sends it to the model with instructions in Chinese or English, and
 * gives back the trimmed answer. The interface language picks the wording of the instructions,
 * while the target language is filled in separately.
 */
import { noModel } from '@lumivane/core/failures';
import { getLang } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { completeUnlessStopped } from '../../../kit/platform/index.ts';
import { languageName, targetLanguage } from '../../../text/translation/index.ts';
import { toBase64 } from '../../cards/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { renderPageRegion } from '../document/pictures.ts';

const inChinese = (language: string) => ({
  system: `你把一页文档图片里的正文翻成${language}。按原来的顺序一段一段写，段落之间空一行；标题、列表照原样的层次；公式用 LaTeX 写（行内 $…$，单独一行的 $$…$$），不要翻公式里的东西；页眉、页脚、页码不要。只输出译文，不加任何说明。`,
  prompt: '翻译这一页。',
});

/**
 * Asks for the same as the Chinese version, so a changed rule belongs in both. The dollar signs
 * matter, as the answer is shown as Markdown with formulas.
 */
const inEnglish = (language: string) => ({
  system: `Translate the body text of this document page image into ${language}. Keep the original order, one paragraph at a time with a blank line between paragraphs; keep headings and lists as they are; write formulas in LaTeX (inline $…$, display $$…$$) and do not translate inside them; leave out running headers, footers and page numbers. Output only the translation, with no remarks.`,
  prompt: 'Translate this page.',
});

/** Has a model translate a page from its picture, into Markdown. */
export async function translatePageImage(opened: PdfDocument, page: number, signal: AbortSignal): Promise<string> {
  // Checked before the page is rendered, so that without a model the costly picture is never made.
  const ai = useAppStore.getState().platform?.ai;
  if (!ai) throw noModel();
  const png = await renderPageRegion(opened, page, [0, 0, 1, 1], 2);
  const asking = (getLang() === 'zh' ? inChinese : inEnglish)(languageName(targetLanguage()));
  const images = [{ data: await toBase64(png), mimeType: 'image/png' }];
  // The signal reaches only this request; an abort during the rendering above takes effect here.
  return (await completeUnlessStopped(ai, { ...asking, images }, signal)).trim();
}
