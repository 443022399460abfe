/*
 * Describes Portuguese label wording as a single `Language` record, with phrases grouped by the
 * kind of action or view they stand for. Most fields are plain strings of regex fragments, parted
 * by commas or line ends, and are left for the reader of the record to compile; `acts` alone is
 * compiled here, when the module loads. The constants below must therefore come first: four of
 * them are interpolated into `acts`, and `HOW` into `pays`. The same wording may stand in several
 * fields, as "limpar tudo" does in `clears` and `finds`, and nothing here decides which wins.
 * Backslashes are doubled because a string literal would turn `\S` into a bare `S`.
 */
import { either } from '../words.ts';
import type { Language } from './words.ts';

/**
 * Verbs that open a label and may be followed by more words: the first branch of `acts` anchors
 * them at the start, so "Ativar conta" matches. A letter, digit, apostrophe or hyphen straight
 * after the entry stops the match, which is why "-se" and "-me" are spelled out where they are
 * wanted. `registrar` needs one of them, so the bare verb does not match here. "Terminar de ler"
 * is kept out by the lookahead, while "Terminar sessão" gets in. Verbs too broad by themselves
 * carry their object: "Parar o servidor" matches, "Parar a música" does not. "Instalar..." is left
 * out, but "Instalar agora..." is not, as the dots must follow the entry directly.
 */
const ACTS = either(`
  implantar, ativar, desativar, encerrar, terminar(?! de ), reverter, restaurar, reiniciar, destruir, executar, lançar, solicitar, candidatar(?:-se|-me)?, inscrever(?:-se|-me)?
  regist(?:r)?ar(?:-se|-me), criar (?:uma |minha )?conta, agendar, marcar consulta, instalar, atualizar agora, votar, denunciar, suspender, expulsar, participar
  (?:aceitar|recusar|rejeitar) (?:o |a )?(?:convite|pedido|oferta|solicitação|proposta), conceder, desligar, parar (?:a |o )?(?:instância|processo|servidor|serviço)`);
/**
 * Kept apart from `ACTS` because these may also come second in a label. The second branch of
 * `acts` allows a lead-in of 1 to 20 characters without a comma or ampersand, closed by ",", " &"
 * or " e" and a space. "Salvar e substituir" matches through the lead-in "Salvar"; "Salvar todas
 * as alterações e aprovar" does not, since its lead-in has 26 characters. The words in `NOT` have
 * no effect here, so "Substituir janela" still matches, and a hyphen after the verb does not stop
 * the match as it does for `ACTS`. Brazilian and European forms stand side by side, as in
 * `compartilhar` and `partilhar`, so a new entry may need both.
 */
const CHANGES = either(`
  substituir, sobrescrever, aprovar, mesclar, compartilhar, partilhar, convidar, revogar, assinar, encaminhar, reencaminhar, limpar (?:o )?carrinho
  bloquear (?:o )?(?:usuário|utilizador|contato), sair do grupo`);
/**
 * Words that count only when they are the entire label, because the third branch of `acts` anchors
 * them at both ends. "Seguir" matches, but "Seguir comprando", which `closes` lists, does not;
 * moved into `ACTS`, the verb would catch that too. "Aceitar" matches here and "Aceitar o convite"
 * through `ACTS`, while "Aceitar cookies" matches neither. Even a trailing full stop or space
 * breaks the match. Case does not matter, as the combined regex has the `i` flag; it has no `g`
 * flag, so testing one label leaves no position behind for the next.
 */
const ALONE = either('seguir, deixar de seguir, curtir, gostar, gosto, ligar, aceitar, recusar');
/**
 * Objects that take a label back out of the `ACTS` branch, since the verb then only changes what
 * is displayed or searched: "Ativar legendas" and "Desativar o modo escuro" do not match `acts`,
 * though "Ativar conta" does. The word may stand anywhere after the verb but needs a space before
 * it and no letter or digit after it. Plurals must thus be written out: `filtros?` covers both
 * forms, whereas `modo` does not cover "modos". Adding a word here exempts it for every verb in
 * `ACTS` at once.
 */
const NOT = either('filtros?, busca, pesquisa, histórico, janela, lendo, modo, notificações, legendas');
/**
 * A lookbehind placed directly before `pagamento` in `pays`, so that naming a way, date or state
 * of payment is not read as paying. In "forma de pagamento" the text just before the noun is
 * "forma de ", and the entry fails; in "efetuar pagamento" it is "efetuar ", and the entry
 * matches. Only that one entry is guarded, not `pagar` or the others in the list. The phrase must
 * end in "de " right at the noun, so "histórico do pagamento" is not held back. The accented
 * vowels have plain twins for labels typed without accents. The alternatives sit inside their own
 * group, so their bars cannot split the entry they are joined to.
 */
const HOW = '(?<!(?:m[ée]todos?|formas?|meios?|hist[óo]rico|data|estado|status) de )';

export const PORTUGUESE: Language = {
  code: 'pt',
  common: `
    ou, últimos, últimas
    os, uma, do, da, dos, das, com, por, não, na, até, seu, sua, você, ao, para, pra, pelo, pela, em, um, mais, dias?
    meses, horas?, hoje, são, está, \\p{L}*(?:ã|õ)\\p{L}*, preço, carrinho, pesquisa, entrega, conta, configurações
    tamanho, cor, avaliações, frete, senha, olá, este, esta, isso, mas, foi, ser, sem, muito, sobre, o, no, pelos
    suas, seus, também, como, que, se, de`,
  nounsFirst: true,
  of: '(?:de|do|da|dos|das) \\S+(?: \\S+)?',
  endings: '(?:s|es)?',
  small: `
    a, ao?, aqui, as, da, das, de, do, dos, e, em, esta, estas, este, estes, me, melhores, meus?, minhas?, na, nas, no
    nos, nossa, nosso, nov[oa]s?, o, os, outr[oa]s?, seus?, suas?, tod[oa]s?, últim[oa]s?, um, uma, umas, uns`,
  names: `
    ^iniciar (?:a )?apresentação(?: de slides)?$, ^versão para (?:impressão|imprimir)$, ^(?:próxim[oa]|anterior) (?:faixa|música|foto|episódio|capítulo)$, ^(?:faixa|música|foto) (?:anterior|seguinte)$
    ^(?:classificar|ordenar) de a a z$, ^exportar (?:\\S+ )?(?:em|para|como) (?:csv|pdf|excel)$
    ^(?:ativar|desativar|ligar|desligar|tirar) (?:o |a |as )?(?:som|áudio|legendas?|modo escuro|modo noturno|tela cheia|ecrã inteiro|reprodução automática)$
    ^(?:girar|virar|rodar|inverter) (?:o )?tabuleiro$, ^(?:alterar|modificar|editar|mudar|refinar) (?:a |minha )?(?:busca|pesquisa)$, ^quero (?:ver|assistir|ler)$, ^(?:salvar|guardar) (?:nos|em) (?:meus )?favoritos$
    ^(?:aumentar|diminuir|reduzir) (?:o |a )?(?:texto|letra|fonte)$, ^(?:\\d ?[°ºo]|primeiro|segundo|terceiro|quarto) (?:bimestre|trimestre|semestre|quadrimestre)$
    (?:remover|excluir|apagar|limpar) (?:todos )?(?:o |os )?(?:filtros|cupom|código)
    (?:remover|excluir|tirar) (?:.+ )?(?:do carrinho|da sacola|do cesto), enviar para (?:tr[áa]s|o fundo)
    localizar e substituir, ^substituir por, ^mesclar (?:as )?células, ^escrever (?:uma )?resposta
    (?:forma|método|meio)s? de pagamento, (?:remover|retirar|limpar) (?:o |este )?filtros?
    (?:limpar|apagar|esvaziar|redefinir) (?:o |os |a |as )?(?:campos?|formulário|caixas|busca|pesquisa|datas|filtros?)
    (?:tirar|remover|excluir) (?:da lista|dos favoritos|da comparação|da seleção)
    redefinir (?:o |a )?(?:zoom|visão|layout|mapa|ordem|colunas), trocar (?:origem|cidades|ida).*, pedido mínimo
    copiar (?:o )?link.*`,
  pays: `
    ^(?:pague|doe)(?: já| agora)?$, transferir dinheiro
    ${HOW}pagamento, pagar, doar, dar (?:um )?lance, (?:fazer|enviar|pagar com|gerar) (?:um |o )?pix, enviar dinheiro, fazer (?:uma |a )?transferência
    (?:mandar|liberar|retirar|sacar|depositar|emprestar|dar|mover) (?:(?:o|meu|os|meus) )*(?:dinheiro|fundos)`,
  orders: `
    ^(?:compre|compra|peça|pedir|reserve|encomende|encomendar)(?: já| agora| aqui)?$, comprar, reservar agora
    (?:fazer|finalizar|fechar|concluir|confirmar|enviar|completar) (?:(?:o|a|meu|minha|seu|sua) )?(?:pedido|compra|reserva|encomenda)`,
  deals:
    '^recarregar, ^reservar, ^alugar, ^contratar, ^renovar, ^vender, ^investir, ^apostar, ^resgatar, ^reembolsar, (?:testar|teste|experimentar) (?:grátis|gratuitamente)',
  stakes: 'escolher, selecionar, girar',
  sends: `
    ^(?:envie|publique|confirme|responda|mandar|mande)(?: já| agora)?$, ^entregar(?! em), enviar, publicar, confirmar
    transferir, comentar, ^entregar(?: (?:a |o )?(?:tarefa|trabalho|prova))?$, ^postar, submeter
    (?:deixar|escrever|adicionar) (?:um |uma )?(?:comentário|avaliação)`,
  deletes: `
    ^desmarcar$, deletar, exclua, apague, remova, elimine, cancele, descarte, retirar, excluir, eliminar, apagar
    remover, lixeira, lixo, esvaziar, terminar sessão, sair da conta, redefinir, não salvar, não guardar, desinstalar
    descartar, formatar (?:o |a )?(?:disco|unidade|volume|cartão)
    (?:cancelar|anular|desmarcar) (?:(?:a|o|minha|meu|sua|seu|esta|este) )?(?:assinatura|subscrição|pedido|reserva|consulta|compra|viagem|voo|inscrição|plano|transferência|pagamento|encomenda)
    (?:sair d[oa]|deixar|limpar|esvaziar) (?:o |a )?(?:chat|conversa|grupo|sala|histórico)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| e) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    chaves? privadas?, frase (?:secreta|de recuperação), (?:alterar|redefinir|mudar)(?: a| sua| minha)? senha, alterar a palavra-passe, verificação em duas etapas
    autenticação de dois fatores, (?:configurações|definições) de segurança, chave de (?:segurança|acesso)
    códigos? de (?:recuperação|backup|reserva), senha de (?:app|aplicativo), conceder acesso, permitir (?:o )?acesso
    (?:excluir|eliminar|encerrar|apagar|fechar)(?: a| minha| sua)? conta`,
  yes: 'sim',
  saves: `salvar, guardar, salvar alterações`,
  clears: `limpar tudo, limpar, redefinir`,
  sums: `total, subtotal, a pagar, total a pagar, valor total`,
  costs: `valor, preço, quantia, custo`,
  goesOn: `
    próximo passo, passo seguinte, etapa seguinte, continuar, avançar, seguinte, próximo, próxima etapa, prosseguir
    (?:usar|utilizar|escolher) est[ea] (?!candidat|pessoa)\\S+(?: \\S+)?
    (?:entregar|enviar) (?:neste endereço|para este endereço|aqui)`,
  leads: '(?:ir|continuar|prosseguir) para (?:[oa] )?(?:checkout|pagamento|entrega|caixa)',
  basket: `
    (?:(?:meu|seu) )?(?:carrinho|sacola), adicionar (?:ao (?:carrinho|cesto)|à sacola)
    (?:voltar ao?|ver|editar|atualizar) (?:(?:o|a|meu) )?(?:carrinho|cesto|sacola)
    adicionar (?:à|aos) (?:(?:minha|meus) )?(?:lista|favoritos|desejos), guardar para depois, salvar para depois`,
  coupon: `
    (?:aplicar|adicionar|usar|inserir|resgatar) (?:(?:um|o|meu) )?(?:cupom|cupão|código|vale|desconto|cartão presente).*
    ^aplicar$, cupom, código promocional, código de desconto, cupom de desconto`,
  finds: `
    amanhã$, anteriores$, busca, buscar, encontrar, esta semana, filtrar, filtros?, hoje$, limpar tudo, maior preço
    mais baratos?, mais cedo, mais recentes?, menor preço, ordenar, perto de, pesquisa, pesquisar
    pontos? de (?:retirada|recolha), preço, procurar, relevância, retirar na loja, somente \\S+, todas$, todos$
    trens \\S+, últimos? \\d+, usar minha localização, verificar disponibilidade
    (?:até|menos de|mais de|entre)(?=[^\\p{L}]*\\d), ^só \\S+$`,
  shows: `
    redigir, escrever (?:um )?e-?mail, nova mensagem, novo e-?mail, copiar (?:o )?código.*
    à noite, a pé, a seguir, à tarde, a[–-]z, abrir em (?:nova|outra).*, aceita pets?, acessíve(?:l|is)
    ach(?:ar|e) .*, achar .*, acompanhar (?:o |meu )?(?:pedido|entrega), adiar
    adicion(?:ar|e) (?:um|uma|outr[oa]|mais)(?! (?:admin|membro|beneficiário|favorecido|cartão|usuário|amigo)).*
    adicionar (?:(?:a|à|ao|aos|às|um|uma|o|minha|meu|meus|outr[oa]|este|esta|mais) )*(?:comparação|sacola|carrinho|cesta|favoritos|lista|calendário|agenda|linha|coluna|bagagem|parada|opção|lembrete|etiqueta|fila|slide|imagem|foto|texto|desejos)
    adicionar (?:(?:um|uma|outra?|mais) )*(?:fotos?|imagem|arquivos?|ficheiros?|notas?|endereço|morada|pessoas?|passageiros?|linha|mensagem|destinatário|produto)
    adicionar embalagem, afastar, agrup\\S*, ajust\\S*, alarg\\S*, aleatóri[oa], alfabétic[oa], algodão, alinhar
    alternar, alto.*, ampli(?:ar|e) (?:a |o )?(?:foto|imagem|mapa|texto|vista|letra)\\S*
    ampliar (?:a |o |os |as )?(?:costura|detalhe|área|parte|gráfico).*, anex(?:ar|e)(?: .*)?, anterior(?:es)?
    anterior\\S*, antes de, antig[oa]s?, anual, ao redor.*, apenas, apimentad[oa], aprend\\S*, apresentaç\\S*
    aproximar, arquivar, assist\\S*, até, atualizar$, atualize, aument(?:ar|e) .*, aumentar, avaliações, avisar quando
    avise-me, baix(?:ar|e)(?: .*)?, botar (?:na sacola|no carrinho).*, brilhante, busc(?:ar|a|o|ando)\\S*(?: .*)?
    cadê.*, calcul\\S*, carregar(?! na (?:minha )?conta), carvalho, centralizar, citar$, clare\\S*, claro
    classificar, col(?:ar|e)$, cola$, colapsar, colar.*, colocar (?:na sacola|no carrinho|na cesta).*, combina com
    como, como (?:funciona|é|faço|chego|calcul|medir|usar).*, compar(?:ar|e|o|ativo|ação)(?: .*)?, condições
    configurações, configurar, congelar.*, conheç\\S*, consultar, conta(?! (?:comigo|su|conmigo)), contacto
    contar(?= palavras)
    continuar (?:a )?(?:olhando|lendo|vendo|buscando|procurando|assistindo|navegando|explorando|editando|jogando|comprando|conversando|leitura)
    converter, copi\\S*, cor(?:es)?, corretor ortográfico, corrig\\S*, couro, crescente, criar (?:um )?lembrete
    dá uma.*, dar uma olhad(?:a|inha), dar uma.*, de (?:ônibus|trem|carro|bicicleta|bike|avião|metrô), de hoje
    de manhã, decrescente, definições, deixa eu ver, depois de, descarregar, descer$, descobr\\S*, descrição
    descubr\\S*, desde, desdobrar, desfo\\S*, desmarc\\S*, destacar, devoluções, diário, dicionário, diminuir
    diret[oa]s, do começo, do dia, duplicar, edit\\S*, em (?:linguagem|palavras|lojas) .*
    em (?:lista|detalhe|grade|destaque|euros|reais|tela cheia|oferta), em (?:português|inglês|pdf), em (?:resumo|suma)
    em breve.*, embalagem, embaralh\\S*, emoji, encolh\\S*, encontr\\S*, encurt\\S*, endireit\\S*, escanear
    escond\\S*, escurec\\S*, escuro, escut\\S*, espelh\\S*, espi\\S*, este mês.*, estim\\S*
    excluir (?:esgotados|da busca|filtros?), exemplo.*, exib\\S*, expandir, experimentar (?:outr[oa]|tamanho)
    explic\\S*, explor\\S*, exportar, favoritar.*, fazer uma pergunta, feminin[oa], ferramentas, ficheiro, filtr\\S*
    fixad[oa]s.*, folhe\\S*, fosc[oa], girar, guardar como, guardar para mais tarde, guardar rascunho
    guia de tamanhos, home office, ida e volta, ida$, importar, imprim\\S*, infantil, inserir
    inserir (?:linha|coluna|imagem|tabela|link|foto|nota|texto).*, inverter, ir ao topo
    ir para a? ?(?:linha|página|seção).*, ir para o topo, itálico, jog(?:ar|a) (?:no carrinho|na sacola).*, justificar
    lã, lado a lado, lei(?:a|o)\\S*, lembrar, ler, linhas por página, linho, localiz\\S*, maior.*, mais
    mais (?:claro|escuro|alto).*, mais \\S+, mais antig[oa]s, mais um(?:a)?.*, marcadores
    marcar (?:como (?:favorit[oa]|lid[oa])|tudo), marcar (?:tod[oa]s|tudo|nenhum)\\S*, marcar como, masculin[oa]
    medir, mei[ao].*, melhor avaliad[oa]s?, menor.*, menos, menos \\S+, menos um(?:a)?.*, mensal, mistur\\S*
    modo (?:escuro|claro), mostr\\S*, mover, música (?:sim|não), na (?:sacola|cesta)$, na lista, não fumantes?
    não lid[oa]s, não mostrar, negrito, no (?:carrinho|saco)$, no (?:mapa|calendário|detalhe), nogueira, notificações
    nova (?:busca|linha|coluna|página), novo$, o jeito mais .*, o que.*, ocult\\S*, olh\\S*, olhad(?:a|inha)
    opções de entrega, orden\\S*, orgânic[oa]s?, organizar, ouç\\S*, outr[oa]s?, ouve, ouvir, padrão, parecid[oa]s?
    passageiros, pausa, pausar, pdf, percorr\\S*, perguntar ao, perguntar sobre.*, perto de, pesquis\\S*, pets?
    picante, pontos? (?:perto|próximos?).*, por (?:mês|dia|hora|semana|data|preço|ano)
    por (?:mês|dia|hora|semana|data|preço|ano|pessoa|região|bairro|tamanho|cor|marca|ordem)
    pôr (?:na sacola|no carrinho|foto).*, por que.*, porções.*, posso só, pr?a (?:melhor|próxima|última|primeira) .*
    pra baixo, pra cima, praticar, pré-visualização, pré-visualizar, prefiro (?:anual|mensal|por .*), presencial
    primeir[oa]s?, pro carrinho.*, procur(?!aç)\\S*, propriedades, provar (?:outr[oa]|tamanho), próxim[ao], próxim[oa]s?
    próxim\\S*, quais, qual, quando, quant[oa]s?, quanto.*, quarto (?:individual|duplo|família), quem viu.*, quem.*
    rastrear, realçar, recalcular, recarregar, recarregar (?:a )?página, recentemente.*, recentes?, recolh\\S*
    recondicionad[oa]s?, recortar, reduzir, refazer, refin\\S*, reformul\\S*, relacionad[oa]s?, rele\\S*, remoto
    renomear, reordenar, repet\\S*, repetir (?:música|faixa|tudo|vídeo).*, repit\\S*, reproduz\\S*, responder$
    retoc\\S*, revel\\S*, rever, revis(?:ar|e) .*, revisar, rodar (?:a |o )?(?:foto|imagem), rotacionar, saber mais
    saiba mais, salvar (?:como )?rascunho, salvar (?:uma cópia|cópia|como|em pdf|imagem|rascunho|no).*, satélite, seda
    seguint\\S*, seguintes?, selecionar tudo, sem (?:som|música).*, semanal, semelhantes?, seminov[oa]s?
    silenciar (?:a |o )?(?:música|vídeo|som|trailer), silenciar (?:vídeo|trailer|som), silencios[oa]s?, simplific\\S*
    simul\\S*, só (?:os|as|o|a) .*, só com \\S+$, só ida, solução, somente, suave, subir (?:foto|arquivo), subir$
    sublinhar, tachar, talvez você goste.*, tap(?:ar|e) (?:saldo|valores)\\S*, tela cheia, tela dividida
    tempo integral, tenho um (?:vale|cupom|código).*, térreo
    test(?:ar|e) (?:o |a |meu |minha )?(?:som|microfone|câmera|conexão|velocidade).*, tirar o som, tocar
    tod[oa] [ao] \\S+$, traduz\\S*, tudo n.*, últim[oa]s?, um (?:pouco|pouquinho|tiquinho).*, uma dica, uma vez só
    única vez, usad[oa]s?, vamos ver, varanda, vegan[oa]s?, vegetarian[oa]s?, vej\\S*, veludo, ver, virar
    virar (?:a carta|o cartão), visitar, vista (?:para|mar), visualização, visualizar, você também.*, volta$
    voos diretos, z[–-]a, (?:baixar|aumentar|abaixar) (?:o )?(?:som|volume|brilho).*
    (?:deixar|pôr|colocar) (?:em|no) (?:negrito|itálico|tela|sépia|grande).*
    (?:direto|já|logo) (?:pra|pro|para|ao|à) .*, (?:dividir|mesclar) células
    (?:fixar|prender) (?:no topo|em cima|linha|coluna|cabeçalho|mensagem).*
    (?:limpar|apagar|esvaziar|redefinir) (?:o |os |a |as )?(?:formulário|campos?|caixas?|seleção|busca|datas?|filtros?)
    (?:menos de|mais de|até|a partir de|acima de|abaixo de) (?:r\\$ ?)?\\d.*, (?:metade|dobro) da.*
    (?:minhas|meus) (?!condolências|parabéns|votos|desculpas)\\S+$
    (?:pôr|colocar|botar|jogar) (?:na|no) (?:minha |meu )?(?:sacola|carrinho|cesta).*
    (?:refeições|café|taxas|frete|estacionamento) inclus[oa]s?.*, (?:salvar |adicionar )?marcador
    (?:sem|com)(?! (?:mim|você|vocês|prazer|certeza|a gente|nós|um abraço|carinho|amor|objeç|ressalva))
    (?:só )?t[ôo] (?:só )?olhando, (?:suas|seus|nossas|nossos) \\S+$
    (?:trecho|parte|passo|página|nível|capítulo|seção|etapa) \\d+(?: de \\d+)?, .* (?:inteir[oa])$
    .* ao longo do tempo$, .* com falha$, .* explicad[oa]$
    .* mais (?:barat|próxim|perto|longe|rápid|nov|velh|antig|car|grand|clar|escur|lev|alt|baix)\\S*$
    .* por (?:categoria|tema|data|preço|tamanho|nome|mês|ano|semana|dia|tipo|cor|marca|país|região|pessoa|porção|volta|matéria)$
    \\d estrelas?.*, \\d+ (?:adultos?|pessoas?|crianças?), \\S+ (?:seguinte|anterior), ^onde
    adicionar (?:à|a) (?:lista de (?:desejos|reprodução)|playlist|wishlist)
    (?:avise-me|me avise|notifique-me|quero ser avisad[oa]) (?:quando|se|sobre).*
    silenciar(?! (?:o |a )?(?:usuário|membro|participante))(?: .*)?, (?:ativar|desativar|tirar) (?:o )?(?:som|áudio)$
    (?:virar|girar) (?:o |a )?(?:cartão|carta|imagem|foto)
    (?:gerenciar|gerir|configurar|personalizar) (?:os |as )?(?:cookies?|colunas|filtros|visualização)
    marcar com (?:uma )?estrela, ampliar, (?:trocar|inverter) (?:origem|partida|ida|cidades?|de) .*
    (?:jogar|tentar|ouvir|ver|assistir) (?:novamente|de novo|outra vez)
    (?:pausar|retomar) (?:o |a )?(?:jogo|vídeo|música|reprodução|partida)
    mais (?:dest[ea]|dess[ea]|do|da|produtos|itens|anúncios) .*
    (?:salvar|guardar) (?:a |o |esta |este )?(?:busca|pesquisa|vaga|oferta|anúncio|receita|artigo|rota|vídeo|evento|local)
    (?:iniciar|começar|parar) (?:o |a )?(?:cronômetro|timer|temporizador|tour|aula|apresentação|vídeo|quiz|tutorial|demo)
    (?:novo|nova) (?:jogo|partida|busca|nota|documento|pasta|guia|aba), adicionar (?:cc|cco)
    .* (?:similares|relacionad[oa]s|próxim[oa]s|recentes|populares|recomendad[oa]s|semelhantes|parecid[oa]s)
    .* (?:grátis|gratuit[oa]|inclus[oa]s?)$, (?:todas as|todos os) .*, tempo real, quem .*
    o que .*, (?:informar|digitar|inserir) (?:o |a |seu |sua )?(?:cep|cidade|endereço|data|local).*, vist[oa]s .*
    comprad[oa]s junt[oa]s, (?:gerenciar|gerir) (?:minha |minhas |meus )?(?:reservas?|pedidos?|viage\\S+)
    marcar como (?:não )?lid[oa], evitar (?:pedágios|portagens|balsas), conheça .*, somar (?:coluna|linha), escrever$
    só em .*`,
  looks: `
    ver, vej\\S*, busc\\S*, compar\\S*, escond\\S*, explic\\S*, ler, mostr\\S*, ocult\\S*, ouvir, procur\\S*
    traduz\\S*, como, onde, por que, quanto, baix\\S*, calcul\\S*, consult\\S*, convert\\S*, copi\\S*
    descobr\\S*, escane\\S*, expand\\S*, explor\\S*, export\\S*, filtr\\S*, imprim\\S*, inser\\S*, localiz\\S*
    rastre\\S*, simul\\S*, verific\\S*, avis(?:e-me|ar-me), me avise, me avisar, notifique-me, ir para, pular
    voltar \\d+, desenhar, alinhar, agrupar, navegar, sobre (?:o|a|os|as|nós|mim|este|esta), quem, encontrar
    encontre`,
  besides: `
    similares
    apartamentos?, dólares, euros, reais
    açúcar, café, elevador, glúten, lactose, piscina, resultados, aos, varanda, wifi
    mim, perto, casa, imóvel, \\p{L}\\p{L}\\p{L}+(?:ic[oa]s?|iv[oa]s?|al|ais|os[oa]s?|entes?(?<!mentes?)), avançad[oa]s?
    rápid[oa]s?, antig[oa]s?, anterior(?:es)?, desejos, vivo, necessári[oa]s?, secundári[oa]s?, personalizad[oa]s?
    eletrônic[oa]s?, \\p{L}\\p{L}+[íi]ve(?:l|is), complet[oa]s?, gráfic[oa]s?, destaque`,
  trusted: `(?:formas?|métodos?|meios?) de pagamento, beneficiári[oa]s?, destinatári[oa]s?, favorecid[oa]s?, contas? bancárias?`,
  handles: `
    abra, abrir, alterar, altere, escolha, escolher, modificar, mudar, mude, selecionar, selecione
    trocar, troque, usar, utilizar`,
  views: `
    tradução, documentação, introdução, ilustração, coleção, animação, navegação, conclusão, compatibilidade, jogadores, causas, serviços, nutrição
    apartamento
    aba, aberturas?, aç(?:ão|ões) em alta, acessibilidade, acessório, acompanhamento, acordes?, adult[oa], aeroportos?
    agência, agenda, ajuda, ajuste, álbum, alergênico, alérgeno, alergias?, alteraç(?:ão|ões), alternativa, altura
    amigo, amostra, análise, andares?, anexo, ângulos?, ano, antes e depois, anverso, aparência, apêndice, api
    apólice, aquecimento, árbitros?, armaduras?, armas?, arquivo, arredores, artigo, artilheir, artilheiros, artista
    árvore genealógica, assento, assunto, ata, atalho, atividade, ator(?:es)?, atos?, atrizes, áudio.*, aula
    autonomia, autor, avaliaç(?:ão|ões), avisos?, bagagem, bairro, balanço, balsas?, bancos? de dados, banheiros?
    bares?, barulho, base legal, bastidores, bateria, bebida, beneficiári[oa], benefício, bibliografia, biografia
    blog, boletim, boletins, bondes?, borda, borracha, bruto, bula, buscas? salvas?, cabeçalho, cabines?, cadeirinha
    cafés?, caixa de entrada, calculadora, calendário, calorias.*, cama, camadas?, câmbio
    câmbio (?:manual|automático), campings?, cantina, capacidade, capítulo, captura, característica, cardápio
    carga d.*, carregadores?, carreira, carta de vinhos, carteira, castelos?, catálogo, categoria, célula, cenas?
    certificado, chamados abertos, chances, charge, chat, checklist, chef(?:ão|ões), chegada, cidade, classificação
    climas?, clínica, clipe, close, cobertura, código, colaborador, coleta, coluna, comandos?, combos?, combustível
    comentário, como chegar, comodidade, companhias?, comparação, comparador, comparativo, composição, compras
    comprimento, comprovante, concessionárias?, condiç(?:ão|ões), condomínio, conex(?:ão|ões), configuraç(?:ão|ões)
    confronto, conservação, console, consumo, conta(?! (?:comigo|su)), contato, conteúdo, contexto, contraste
    controles, convênio, conversa, conversor, convés, coordenada, copas?, cor, cores, corredor, corte, cota
    cotaç(?:ão|ões), cozinha, cpu.*, crianças?$, critério, crítica, cuidado, cultura, curvas?, custo, dados exif, data
    definição, dependências?, depoimento, desconto, descriç(?:ão|ões), desenhos?, despesas?, destinatári[oa], detalhe
    dever de casa, devoluç(?:ão|ões), dia, diagnósticos?, diagrama, dica, diesel, diferença, dimens(?:ão|ões)
    diretor(?:es)?, disco, discografia, disponibilidade, disposição, distância, distintivos?, distribuição, distrito
    ditados?, dividendo, documento, documentos necessários, donos? anteriores?, doses?, duração, dúvida, economias?
    ediç(?:ão|ões), efeito, efeitos colaterais, elencos?, elétric[oa], elevador, ementa, encomendas?, endereço, enredo
    entradas, entrega, entregador, entrevistas?, episódio, equipamento, equipe, erros?, esboços?, escala, escalação
    escalações, escolas, espaço.*, especificaç(?:ão|ões), espera, estaç(?:ão|ões), estacionamento, estádios?
    estado de conservação, estatística, estatuto, estimativa, estoque, estrofes?, estrutura, evento, exames?
    exclus(?:ão|ões), exemplo, exercício, explicação, exterior, extrato, faixas, faltas?, faq, farmácia, fases? da lua
    fatura, favorecid[oa], feitiços?, férias, ferramentas? de desenho, ficha, figurinhas?, fila, fileira, filmografia
    filtro, fim de semana, folhetos?, fontes?, formato, fórmula, formulários?, forro, foto, franquia, frente
    frequência, frete, fundos?, gabarito, galeria, garantia, gasolina, gastos?, gêneros?, glossário, grade, gráfico
    grelha, guia, harmonização, heróis?, híbrid[oa], histograma, histórico, hora, horário, horóscopo, hóspede, hotéis
    ícones?, idioma, igrejas?, ilhas?, imagem, imagens, imprensa, indicador, índice, informaç(?:ão|ões), infos?
    ingrediente, ingressos, instruç(?:ão|ões), interesses, interior, inventário, isolamento, itens, janelas?, jardim
    juros, kits?, lagos?, lançamentos, lances?, largura, lataria, laudo, layout.*, legenda, leis?, leite, leituras?
    les(?:ão|ões), letra, letras miúdas, léxico, libras, lição, licenças?, linha, linhas de grade, líquido, lista
    listagem, livro de ofertas, livros? didáticos?, localização, log d.*, loja, lotação, lugares, manchete, manhã
    manual, mapa, marcador, marés?, margem, margens, matéria, material, média, médico, medida, melhores momentos
    membro, memória, mensage(?:m|ns), menu, merenda, mês, meses, métrica, metrô, mira, mirantes?, miss(?:ão|ões)
    modelo, modelos? de.*, modo, moeda, moldura, molho, momentos, monstros?, motor, motorista, movimentaç(?:ão|ões)
    mural, museus?, nascer do sol, níve(?:l|is), noite, nomes, nota, notas? (?:do patch|da versão), notícia
    notificaç(?:ão|ões), novidade, número, números, o que (?:não )?(?:cobre|inclui|está), obras, ocupação, oferta
    ondas, ônibus, opç(?:ão|ões), opini(?:ão|ões), orçamento, origem, origens, pacotes?, padr(?:ão|ões), página, país
    palavra, palavras cruzadas, palestrante, paletas?, panorama, parada, parceiro, parcelamento, parcelas?, parques?
    parte de trás, participante, partida, partituras?, passageir[oa], passos$, passos?, pasta, pedágios?, pedidos
    pedigree, percurso, perfil, pergunta, período, personage(?:m|ns), perspectivas, peso, picos?, pincéis, pintura
    placar, plano diretor, planta, plataforma, playlist, pneus?, poç(?:ão|ões), pólen, política
    pontos? (?:fortes?|fracos?), pontuação, porção, porta-malas, portas usb, posologia, postos?
    posts? (?:fixados|recentes|salvos), potência, praias?, prato, prazos?, preço, preferência, preparo, pressão
    prévia, previsão, privacidade, probabilidade, procedência, produto, profundidade, programaç(?:ão|ões), progresso
    promoç(?:ão|ões), pronúncia, prós e contras, provas?(?: anteriores)?, pulso, qualidade, quantidade, quarto
    quartos, quem somos, quilometragem, raça, radar, radiografia, raio-?x, ramo, ranking, rascunho, receitas?, recibo
    recomendaç(?:ão|ões), recordes?, recorte, rede, refeiç(?:ão|ões), refrão, região, regimento
    registro de (?:atividade|alterações), registros?, regra, regulamento, relatório, requisito, resposta
    restaurantes?, resultado, resumo, reverso, ritmo, rota, ruído, saída, sala.*, saldo, salto, scripts?
    seç(?:ão|ões), seguidor, semana, sensor(?:es)?, séries?, servidor(?:es)?, simulaç(?:ão|ões), simulador, sinônimo
    sinopse, sintoma, skins?, sobre nós, sobremesa, sol, sola, soluções, sombra, sono, sorteios anteriores
    sugest(?:ão|ões), suítes?, sumário, tabela, tábua, tabuleiros?, tamanho, tarde, tarifa, taxas?, tecido, técnicos?
    tema, temperatura, temporadas?, tempos?, tendência, termina(?:l|is), termo, testes?, texto, texturas?, times?
    títulos? públicos?, tom, tomadas?, tons, tour, traços?, trailer, trajeto, transaç(?:ão|ões), transcrição, trânsito
    transportadoras?, tratamentos?, trecho, trens?, trilhas?, troféus?, turnos, tutorial, utensílio, vacinas?, vagão
    vagas?, vagas? de garagem, vagões, valor nutricional, variante, variáve(?:l|is), variedade, vela, velocidade
    vendedor, vento, veredito, verificações, vers(?:ão|ões), verso, viagens, viajante, vídeo, vinhos, vis(?:ão|ões)
    visita virtual, vista, vistoria, vizinhança, vocabulário, volume, voos?, zoom, status, perguntas?, questão
    questões, horários?, provador, visualização, postage(?:m|ns) (?:antigas?|recentes?|anteriores?), marcas?
    significad, contage(?:m|ns), unidades?, área, faixa, document, picture-in-picture, caixa eletrônico
    significados?, painel, tipo, elenco, equalizador, temporizador, checage, visão geral, datas`,
  closes: `
    (?:opa.? )?cliquei (?:errado|sem querer)
    agora não.*, ainda não, beleza.? entendi, cancelar$, continuar com (?:minha|meu|o|a) (?:conta|plano|assinatura)
    deix[ae] como (?:tá|está), deixa (?:pra lá|assim|quieto|como está).*, depois(?: eu)? (?:vejo|decido|penso)?
    desfazer, desmarcar (?:tudo|todos|seleção), entendi, ficar aqui
    ficar com (?:meu|minha) (?:conta|plano|assinatura), ficar como está, fico.*, hoje não, ignorar, início
    lembrar depois, lembre-me.*, mais tarde
    manter (?:(?:o|a|os|as|meu|minha|este|esta) )*(?:conta|assinatura|plano|pedido|reserva|consulta|configurações|alterações|rascunho|versão|contrato)
    melhor depois, melhor não, mudei de ideia
    não (?:quero|agora|obrigad[oa]|cancelar|excluir|apagar|enviar|mostrar|sair|tenho interesse|mexer).*
    não é (?:pra mim|para mim|meu (?:estilo|tamanho)), não precisa, não$, não\\W+obrigad[oa], ocultar, ok.? entendi
    outra hora, outro dia, prefiro (?:ficar|não|esperar).*, prefiro não.*, pular, regressar, retornar
    s[óo] (?:tô|estou) olhando, talvez (?:depois|mais tarde|outro dia), voltar, volte, vou ficar.*, vou pensar.*
    (?:continuar|seguir) (?:comprando|a comprar), (?:me )?pergunt[ae](?:-me)?.*(?:amanhã|depois|mais tarde)
    não.? (?:muito )?obrigad[oa].*, voltar ao (?:topo|início|começo)
    (?:fechar|feche) (?:(?:o|a|os|as|esta|este) )?(?:menu|janela|diálogo|abas?|painel|prévia|detalhes|filtros?|mapa|busca|pesquisa|calendário|galeria|imagem|foto|vídeo|player|notificação|mensagem|aviso|anúncio|nota|ajuda|lista|comentários|carrinho|legenda|editor)$
    fechar$`,
};
