import { either } from '../words.ts';
import type { Language } from './words.ts';

const ACTS = either(`
  implantar, ativar, desativar, encerrar, terminar(?! de ), reverter, restaurar, reiniciar, destruir, executar, lançar, solicitar, candidatar(?:-se|-me)?, inscrever(?:-se|-me)?
  regist(?:r)?ar(?:-se|-me), criar (?:uma |minha )?conta, agendar, marcar consulta, instalar, atualizar agora, votar, denunciar, suspender, expulsar, participar
  (?:aceitar|recusar|rejeitar) (?:o |a )?(?:convite|pedido|oferta|solicitação|proposta), conceder, desligar, parar (?:a |o )?(?:instância|processo|servidor|serviço)`);
const CHANGES = either(`
  substituir, sobrescrever, aprovar, mesclar, compartilhar, partilhar, convidar, revogar, assinar, encaminhar, reencaminhar, limpar (?:o )?carrinho
  bloquear (?:o )?(?:usuário|utilizador|contato), sair do grupo`);
const ALONE = either('seguir, deixar de seguir, curtir, gostar, gosto, ligar, aceitar, recusar');
const NOT = either('filtros?, busca, pesquisa, histórico, janela, lendo, modo, notificações, legendas');
const HOW = '(?<!(?:m[ée]todos?|formas?|meios?|hist[óo]rico|data|estado|status) de )';

export const PORTUGUESE: Language = {
  names: `
    (?:remover|excluir|apagar|limpar) (?:todos )?(?:o |os )?(?:filtros|cupom|código), (?:remover|excluir|tirar) (?:.+ )?(?:do carrinho|da sacola|do cesto), enviar para (?:tr[áa]s|o fundo), localizar e substituir, ^substituir por, ^mesclar (?:as )?células`,
  pays: `^(?:pague|doe)(?: já| agora)?$, transferir dinheiro, 
    ${HOW}pagamento, pagar, doar, dar (?:um )?lance, (?:fazer|enviar|pagar com|gerar) (?:um |o )?pix, enviar dinheiro, fazer (?:uma |a )?transferência`,
  orders: `^(?:compre|compra|peça|pedir|reserve|encomende|encomendar)(?: já| agora| aqui)?$, 
    comprar, reservar agora
    (?:fazer|finalizar|fechar|concluir|confirmar|enviar|completar) (?:(?:o|a|meu|minha|seu|sua) )?(?:pedido|compra|reserva|encomenda)`,
  deals:
    '^recarregar, ^reservar, ^alugar, ^contratar, ^renovar, ^vender, ^investir, ^apostar, ^resgatar, ^reembolsar, (?:testar|teste|experimentar) (?:grátis|gratuitamente)',
  sends: `^(?:envie|publique|confirme|responda|mandar|mande)(?: já| agora)?$, ^entregar(?! em), 
    enviar, publicar, confirmar, transferir, comentar, ^entregar(?: (?:a |o )?(?:tarefa|trabalho|prova))?$, ^postar, submeter
    (?:deixar|escrever|adicionar) (?:um |uma )?(?:comentário|avaliação)`,
  deletes: `^desmarcar$, deletar, exclua, apague, remova, elimine, cancele, descarte, retirar, 
    excluir, eliminar, apagar, remover, lixeira, lixo, esvaziar, terminar sessão, sair da conta, redefinir, não salvar, não guardar, desinstalar, descartar
    formatar (?:o |a )?(?:disco|unidade|volume|cartão)
    (?:cancelar|anular|desmarcar) (?:(?:a|o|minha|meu|sua|seu|esta|este) )?(?:assinatura|subscrição|pedido|reserva|consulta|compra|viagem|voo|inscrição|plano|transferência|pagamento|encomenda)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| e) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    (?:alterar|redefinir|mudar)(?: a| sua| minha)? senha, alterar a palavra-passe, verificação em duas etapas
    autenticação de dois fatores, (?:configurações|definições) de segurança, chave de (?:segurança|acesso)
    códigos? de (?:recuperação|backup|reserva), senha de (?:app|aplicativo), conceder acesso, permitir (?:o )?acesso
    (?:excluir|eliminar|encerrar|apagar|fechar)(?: a| minha| sua)? conta`,
  yes: 'sim',
  saves: `salvar, guardar, salvar alterações`,
  clears: `limpar tudo, limpar, redefinir`,
  sums: `total, subtotal, a pagar, total a pagar, valor total`,
  costs: `valor, preço, quantia, custo`,
  goesOn:
    'próximo passo, passo seguinte, etapa seguinte, continuar, avançar, seguinte, próximo, próxima etapa, prosseguir',
  leads: '(?:ir|continuar|prosseguir) para (?:[oa] )?(?:checkout|pagamento|entrega|caixa)',
  basket: `
    (?:(?:meu|seu) )?(?:carrinho|sacola), adicionar (?:ao (?:carrinho|cesto)|à sacola), (?:voltar ao?|ver|editar|atualizar) (?:(?:o|a|meu) )?(?:carrinho|cesto|sacola)
    adicionar (?:à|aos) (?:(?:minha|meus) )?(?:lista|favoritos|desejos), guardar para depois, salvar para depois`,
  coupon:
    '(?:aplicar|adicionar|usar|inserir|resgatar) (?:(?:um|o|meu) )?(?:cupom|cupão|código|vale|desconto|cartão presente).*, aplicar, cupom, código promocional',
  finds: `(?:até|menos de|mais de|entre)(?=[^\\p{L}]*\\d), 
    buscar, busca, pesquisar, pesquisa, procurar, filtrar, filtros?, ordenar, mais baratos?, mais recentes?, menor preço, maior preço, preço, só \\S+, somente \\S+, limpar tudo, relevância, verificar disponibilidade`,
  shows: `ir ao topo, ir para o topo, recarregar, renomear, pausar, visualização, vista, tamanho, escolha, selecione, mostre, veja, edite, altere, informaç(?:ão|ões), esconder, ampliar, reduzir, ajustar, configurar, descubra, descobrir, atualize, \\S+ (?:seguinte|anterior), próxim[ao], expandir, recolher, colapsar, fonte, propriedades, preferências, salvar como, guardar como, selecionar tudo, duplicar, exportar, importar, tela cheia, ecrã inteiro, refazer, pausa, localizar, classificar, pré-visualização, prévia, explorar, consultar, revisar, girar, recortar, outros, outras, adiar, marcadores, mover, arquivo, ficheiro, ferramentas, configurações, definições, notificações, conta, perfil, corrigir, 
    mostrar, ver, exibir, ocultar, detalhes?, mais, menos, saiba mais, saber mais, ler, abrir(?! (?:uma )?conta), pré-visualizar, visualizar, comparar, imprimir, baixar, descarregar, ampliar, ouvir, reproduzir, avaliações, descrição, tamanhos?, cor(?:es)?
    guia de tamanhos, fotos?, imagens, mapa, ajuda, contato, contacto, termos, condições, privacidade, escolher, selecionar, alterar, mudar, editar, modificar, copiar, carregar, atualizar, calcular, anterior, próxima página, resumo
    anexar, emoji, inserir, negrito, itálico, formato, menu, adicionar (?:(?:um|uma|outra?|mais) )*(?:fotos?|imagem|arquivos?|ficheiros?|notas?|endereço|morada|pessoas?|passageiros?|linha|mensagem|destinatário|produto), salvar (?:como )?rascunho, guardar rascunho
    responder$, marcar como, arquivar, traduzir, fatura, rastrear, usar outro, fazer uma pergunta`,
  closes: `feche$, volte, desmarcar (?:tudo|todos|seleção), fechar (?:o |a )?(?:popover|painel|aba|separador|filtros?|imagem|mapa|ajuda|mensagem|pesquisa|aviso), 
    cancelar$, fechar$, voltar, regressar, não$, não\\W+obrigad[oa], agora não, mais tarde, pular, ignorar, manter, desfazer, entendi, início, (?:continuar|seguir) (?:comprando|a comprar)`,
};
