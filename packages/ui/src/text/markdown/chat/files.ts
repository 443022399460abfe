import { tx } from '@lumivane/core/i18n';
import { decodeWholeAddress, fileName, isLocalPath, isVideoPath, looksLikeFile } from '@lumivane/core/text';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { decodeEntities, textOf } from '../html.ts';
import { iconHtml } from '../icons.ts';

const image = '<span class="md-img-wrap"><img [^>]*data-src="([^"]*)"[^>]*><button [^>]*>[\\s\\S]*?</button></span>';
const images = new RegExp(image, 'g');
const imageParagraph = new RegExp(`<p>(${image})((?:\\s|<br>|${image})*)</p>`, 'g');
const tagOrText = /<(\/?)([a-z0-9]+)[^>"]*(?:"[^"]*"[^>"]*)*>|[^<]+/gi;
const word = /[\p{L}\p{N}_@%+\-./\\~:]+/gu;
/** A path in a word: Chinese runs on without blanks, and a line number may follow. */
const pathInWord =
  /^(\p{Script=Han}*(?=[!-~]*\/[!-~]+\p{Script=Han}*$))?(.*\.[a-z0-9]{1,10}(?::\d+){0,2})(?=(?:[.:]*|\p{Script=Han}+)$)/iu;
const candidate = /<(code|span) class="md-fcand" data-path="([^"]*)"[^>]*>([\s\S]*?)<\/\1>/g;
/** The lines that a reference names behind its path, such as `:12`, `:12:5` or `:12-20`. */
const linesAtEnd = /:(\d+)(?:[:-]\d+)*$/;

/** Marks a reference for the view, which finds out whether there is such a file; nothing for any other text. */
function fileCandidate(tag: 'code' | 'span', reference: string): string | undefined {
  const path = reference.replace(linesAtEnd, '');
  const line = linesAtEnd.exec(reference)?.[1];
  if (!looksLikeFile(decodeEntities(path))) return undefined;
  return `<${tag} class="md-fcand" data-path="${path}"${line ? ` data-line="${line}"` : ''}>${reference}</${tag}>`;
}

/** The place where the chat view puts a player. */
const videoPlace = (path: string, label: string): string =>
  `<span class="md-video" data-video="${escapeHtml(path)}">${iconHtml('video')}${escapeHtml(label || fileName(path))}</span>`;

const videoLink = (whole: string, target: string, label: string): string => {
  const path = decodeWholeAddress(decodeEntities(target));
  return isLocalPath(path) && isVideoPath(path) ? videoPlace(path, label.trim()) : whole;
};

/** Marks what reads like a file's path in running text, outside code, links and what is typeset already. */
export function markPathCandidates(html: string): string {
  if (!html.includes('.')) return html;
  const open: string[] = [];
  return html.replace(tagOrText, (piece, closing: string | undefined, tag: string | undefined) => {
    if (tag === undefined) {
      if (open.length > 0 || !piece.includes('.')) return piece;
      return piece.replace(word, (written) => {
        const [whole = '', before = '', path = ''] = written.length <= 300 ? (pathInWord.exec(written) ?? []) : [];
        const marked = fileCandidate('span', path);
        return marked ? before + marked + written.slice(whole.length) : written;
      });
    }
    if (!/^(?:pre|code|a|span)$/.test(tag)) return piece;
    if (closing) {
      if (open.at(-1) === tag) open.pop();
    } else if (open.length > 0 || tag !== 'span' || /class="(?:katex|tex-wait|md-)/.test(piece)) open.push(tag);
    return piece;
  });
}

/** Players for the videos that a paragraph names, below it or in its place. */
function listVideos(paragraph: string, content: string): string {
  const videos = new Map<string, string>();
  for (const [, , path = '', label = ''] of content.matchAll(candidate)) {
    if (isVideoPath(decodeEntities(path)) && !videos.has(path)) videos.set(path, label);
  }
  if (videos.size === 0) return paragraph;
  const places = [...videos].map(([path, label]) => videoPlace(decodeEntities(path), textOf(label)));
  const list = `<div class="md-video-list">${places.join('')}</div>`;
  return content.replace(candidate, '').trim() === '' && [...content.matchAll(candidate)].length === 1
    ? list
    : `${paragraph}\n${list}`;
}

function arrangeImages(paragraph: string, first: string, source: string, others: string): string {
  if (others.trim()) return `<p class="md-gallery">${first}${(others.match(images) ?? []).join('')}</p>`;
  const path = decodeEntities(source);
  if (!isLocalPath(path)) return paragraph;
  const original = escapeHtml(tx('原图 {name}', { name: fileName(path) }));
  return `<p class="md-figure">${first}<span class="md-orig" data-path="${source}">${original}</span></p>`;
}

/** The HTML of a conversation's text with its videos, pictures and file names marked for the view to fill. */
export function linkChatFiles(html: string): string {
  const linked = html
    .replace(/<a href="([^"]*)" class="md-link[^>]*>([\s\S]*?)<\/a>/g, (whole, target, label) =>
      videoLink(whole, target, textOf(label)),
    )
    .replace(images, (whole, target) =>
      videoLink(whole, target, decodeEntities(/ alt="([^"]*)"/.exec(whole)?.[1] ?? '')),
    )
    .replace(
      /(<pre>)?<code>([^<]{1,1500})<\/code>/g,
      (whole, block, text) => (!block && fileCandidate('code', text)) || whole,
    );
  return markPathCandidates(linked)
    .replace(/<p(?: [^>]*)?>([\s\S]*?)<\/p>/g, listVideos)
    .replace(imageParagraph, arrangeImages);
}
