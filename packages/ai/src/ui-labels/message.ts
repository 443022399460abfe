import { anywhere, normLabel, wholeWords } from './matching.ts';

const SEARCH_WORDS = `search, searches, searching, filter, find, buscar, busca, búsqueda, filtrar, rechercher, recherche, chercher, filtrer, поиск, искать
  найти, фильтр, suchen, suche, filtern, pesquisar, pesquisa, procurar`;
const SEARCH_SIGNS =
  '搜索, 搜尋, 搜寻, 検索, 검색, 찾기, 查找, 查询, 查詢, 筛选, 篩選, 过滤, 過濾, フィルタ, フィルター, 필터';

const MESSAGE = [
  wholeWords(`message, reply, write, compose, mensaje, responder, répondre, сообщение, ответить, nachricht, antworten, mensagem
    (?:type|send|enter) (?:(?:an?|your) )?(?:(?:new|encrypted) )?(?:message|reply), chat with`),
  anywhere('发送, 发消息, 消息, 回复, メッセージ, 返信, 메시지, 답장'),
];
const SEARCH = [wholeWords(SEARCH_WORDS), anywhere(SEARCH_SIGNS)];

/** The label of the field, without its channel, its count and the dots at its end. */
const fieldName = (label: string | undefined) =>
  normLabel(label)
    .replace(/[#@].*$/, '')
    .replace(/\s*[([（][^)\]）]*[)\]）]$/, '')
    .replace(/[\s.…:：]+$/, '');

/** Whether Enter in a field of this name may send what stands in it to somebody. */
export function isMessageLabel(label: string | undefined): boolean {
  const name = fieldName(label);
  return MESSAGE.some((words) => words.test(name)) && !SEARCH.some((words) => words.test(name));
}
