/*
 * Holds the Italian wording by which button labels are sorted into kinds such as paying, deleting,
 * sending or merely showing something. It is plain data: long strings of regular expression
 * pieces, grouped by field, which the code that reads the table has to compile and apply. The
 * exception is acts, built here from three lists that differ in how strictly they bind to the
 * label. That expression is compiled while the module loads, so a malformed piece in one of those
 * lists throws on import, whereas a slip in another field stays plain text until something
 * compiles it.
 */
import { either } from '../words.ts';
import type { Language } from './words.ts';

/**
 * Commas and line ends part the entries, so an entry holds no comma of its own. The first branch
 * of acts ties this list to the start of the label and refuses a letter, digit, apostrophe or
 * hyphen right after it: "Termina" fits, "Terminale" does not, because an l follows. It also
 * refuses a closing "..." straight after the verb, and a later word such as notifiche, so "Attiva
 * notifiche" stays out while "Attiva piano" fits. Verbs with many harmless uses carry their
 * object: "Avvia il server" fits, "Avvia presentazione" does not.
 */
const ACTS = either(`
  attiva(?:re)?, disattiva(?:re)?, riavvia(?:re)?, avvia(?:re)? (?:il |la |l['’])?(?:istanza|servizio|server|campagna|diretta), arresta(?:re)?, termina(?:re)?, distruggi, esegui(?:re)?, installa(?:re)?, aggiorna ora, ripristina(?:re)?
  richiedi, candidati, invia candidatura, iscriviti, iscrivimi, registrati, crea (?:un |il mio )?account, prenota (?:un |una )?(?:visita|appuntamento), vota, segnala, sospendi, espelli, unisciti, partecipa, lascia (?:il )?gruppo
  (?:accetta|rifiuta) (?:l['’]|il |la )?(?:invito|richiesta|offerta|condizioni|proposta), chiama`);
/**
 * These verbs may also come second in a label. The second branch of acts allows a lead of 1 to 20
 * characters without comma or ampersand, then a comma, " &" or " e", then a space: in "Salva e
 * condividi" the lead is "Salva" and condividi is the match. A letter or digit after the verb
 * refuses it, so "Approvare" stays out and "Unisciti" is matched only through its own entry in
 * ACTS. Blocca needs utente, contatto or numero, since "Blocca colonna" merely freezes part of a
 * table and is listed under names and shows.
 */
const CHANGES = either(`
  sostituisci, sovrascrivi, approva, unisci, condividi, invita, revoca, firma, inoltra, abbonati, blocca (?:utente|contatto|numero)`);
/**
 * These count only when they are the whole label, because the third branch of acts ends in $ right
 * after them. "Segui" fits, but "Segui il pacco" does not and is covered by an entry in shows
 * instead. "Accetta" fits here, while "Accetta l'invito" comes in through ACTS, which names the
 * objects that matter; "Accetta tutti" fits neither. The i flag takes care of capitals, but a
 * trailing counter, as in "Mi piace 12", already breaks the match.
 */
const ALONE = either('segui, non seguire più, mi piace, accetta, rifiuta');

/**
 * Backslashes are doubled because these are ordinary strings: "\\d" reaches the expression as \d.
 * One label can fit several fields, "Attiva audio" for one fits names, shows and acts, and nothing
 * here ranks them, so adding a phrase to one field does not take it out of another. Ambiguous
 * verbs are split by context: bare ordina stands in orders, "ordina per" in finds and shows.
 * Lookaheads cut out exceptions, as in goesOn, where "Scegli questo candidato" is refused. Many
 * views entries are stems: bigliett needs one more letter for biglietto, within the three that
 * endings allows.
 */
export const ITALIAN: Language = {
  code: 'it',
  common: `
    il, gli, è, di, una, della, dello, delle, dei, degli, con, per, da, dal, dalla, che, non, sono, alle, ore, al, nel
    nella, sul, tuo, tua, mio, mia, giorni, giorno, mesi, ancora, oggi, \\p{L}+(?:zione|zioni|tà), prezzo, ordine
    carrello, cerca, ricerca, spedizione, consegna, impostazioni, taglia, colore, vedi, recensioni, vendita, ciao, più
    questo, questa, sei, si, tutti, tutte, ha, del, i, lo, anche, alla, dell, senza, se`,
  nounsFirst: true,
  of: "(?:(?:di|del|della|dello|dei|degli|delle) |dell['’]|d['’])\\S+(?: \\S+)?",
  endings: '\\p{L}{0,3}',
  small: `
    ai, al, alla, alle, altr[oaie], dei, del, della, delle, di, e, fammi, gli, i, il, in, l['’], la, le, lo, mi
    mi[oa], mie, miei, nostr[oaie], nuov[oaie], prima, quest[oaie], qui, su, su[oa], sul, sulla, tu[oa], tue, tuoi
    tutt[oaie], ultim[oaie], un, un['’], una, uno`,
  names: `
    ^(?:avvia|guarda) (?:la )?presentazione$, ^versione (?:stampabile|per la stampa)$, ^(?:brano|traccia|foto|episodio|capitolo) (?:successiv[oa]|precedente)$, ^ordina (?:dalla a alla z|da a a z)$, ^esporta (?:\\S+ )?(?:in|come) (?:csv|pdf|excel)$
    ^(?:attiva|disattiva|accendi|spegni|togli|metti) (?:l['’]|il |lo |la |i )?(?:audio|suono|sottotitoli|modalità scura|tema scuro|schermo intero|riproduzione automatica)$
    ^(?:gira|ruota|capovolgi) (?:la )?scacchiera$, ^(?:modifica|cambia|affina) (?:la )?ricerca$, ^voglio (?:vederlo|leggerlo|vedere|leggere)$, ^salva (?:nei|tra i) (?:miei )?(?:preferiti|segnalibri)$
    ^(?:ingrandisci|riduci|rimpicciolisci) (?:il )?(?:testo|carattere)$, ^(?:\\d ?[°ºo]|primo|secondo|terzo|quarto) (?:quadrimestre|trimestre|semestre)$
    togli (?:l['’]audio|il suono|il volume|la musica)
    (?:rimuovi|elimina|cancella|azzera) (?:tutti )?(?:i |il )?(?:filtri|codice|coupon)
    (?:rimuovi|elimina|togli) (?:.+ )?dal carrello, trova e sostituisci, ^sostituisci con, ^unisci celle
    elementi eliminati
    (?:metod[oi]|data|stato|storico|cronologia) (?:di |del |dei |degli )(?:pagament[oi]|ordin[ei]|acquist[oi])
    porta (?:in fondo|indietro), invia dietro, ^scrivi una risposta, (?:metod[oi]|modalità|mezz[oi]) di pagamento
    (?:rimuovi|elimina|togli) (?:il |questo |i )?filtr[oi]
    (?:svuota|cancella|azzera|pulisci|reimposta) (?:il |i |la |le |l['’])?(?:campi|campo|modulo|form|caselle|ricerca|date|filtri)
    post in evidenza, blocca (?:riga|colonna|colonne|righe|riquadri|intestazione)
    ripristina (?:il |la )?(?:vecchi[oa] )?(?:aspetto|vista|layout|zoom)
    (?:togli|rimuovi|elimina) (?:dalla lista|dai preferiti|dal confronto|dalla selezione)
    reimposta (?:lo |la |il |l['’])?(?:zoom|vista|layout|mappa|ordine|colonne)
    post (?:più )?(?:vecchi|nuovi|recenti|precedenti), annulla (?:digitazione|azione|modifica)
    (?:attiva|disattiva|riattiva) (?:l['’])?(?:audio|suono|microfono|sottotitoli)
    (?:avvia|ferma) (?:il )?(?:timer|cronometro), ordine minimo, copia (?:il )?link.*, blocca prima (?:riga|colonna)`,
  pays: `
    paga(?:re)?, pagamento, dona(?:re)?, fai (?:una |un['’])?(?:donazione|offerta), invia denaro
    ricarica(?: (?:la |il )?(?:credito|carta|conto))?
    (?:fai|effettua|esegui|conferma|disponi) (?:il |un |la )?(?:bonifico|pagamento|ricarica)
    (?:manda|gira|libera|preleva|versa|presta|dai|sposta|trasferisci) (?:(?:il|i|dei|mio|miei) )*(?:denaro|soldi|fondi)`,
  orders: `
    compra(?:re)?, acquista(?:re)?, ordina(?:re)? ora, ordina(?! per)$, prenota ora
    (?:concludi|completa|conferma|invia|effettua|finalizza|termina) (?:(?:l['’] ?|il |la |il mio |il tuo ))?(?:ordine|acquisto|prenotazione)`,
  deals:
    '^prenota, ^noleggia, ^affitta, ^rinnova, ^vendi, ^investi, ^scommetti, ^rimborsa, ^prova gratis, prova gratuita, ^iscriviti',
  stakes: `
    scegli, seleziona, gira, riordina`,
  sends: `
    inoltra messaggio, manda(?:re)?, trasmetti, invia(?:re)?, spedisci, pubblica(?:re)?, conferma(?:re)?, trasferisci
    ^consegna(?: (?:il |la )?(?:compito|lavoro|prova))?$, commenta
    (?:lascia|aggiungi|scrivi) (?:un |una )?(?:commento|recensione)`,
  deletes: `
    cancellati, recedi, togli, elimina tutto, abbandona modifiche, elimina(?:re)?, cancella(?:re)?, rimuovi, rimuovere
    cestina(?:re)?, sposta nel cestino, svuota(?:re)?, disinstalla(?:re)?, disdici, disdire, scarta, non salvare
    esci(?: dall['’]account)?$, disconnetti(?:ti)?, reimposta(?:re)?
    formatta (?:il |la )?(?:disco|unità|scheda|volume), butta via
    annulla (?:(?:il|la|l['’]|questo|questa|mio|mia) ?)*(?:abbonamento|ordine|prenotazione|appuntamento|iscrizione|viaggio|volo|bonifico|pagamento)
    (?:esci da|abbandona|lascia|svuota|cancella)(?:lla|l)? (?:il |la )?(?:chat|conversazione|gruppo|stanza|cronologia)
    blocca (?:(?:l['’]|il |la )?)(?:account|conto|carta|profilo|utenza|posti)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:filtri|ricerca|modalità|notifiche|sottotitoli|finestra)(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| e) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    chiav[ei] privat[ae], frase (?:segreta|di recupero), (?:cambia|modifica|reimposta|reimpostare)(?: la| tua| mia)* password, verifica in due passaggi
    autenticazione a due fattori, impostazioni di sicurezza, chiave di (?:sicurezza|accesso)
    codic[ei] di (?:recupero|backup), password (?:per|dell['’])(?: le)? ?app, token di accesso, autorizza(?:re)?
    (?:concedi|consenti) (?:l['’])?accesso, (?:elimina|chiudi|cancella)(?: il| mio| tuo| l['’])* ?account`,
  yes: 'sì',
  saves: `salva, salva modifiche`,
  clears: `cancella tutto, azzera, reimposta`,
  sums: `totale, subtotale, da pagare, importo totale, importo dovuto`,
  costs: `importo, prezzo, paga, quantità, costo, spese`,
  goesOn: `
    continua, avanti, procedi, successivo, prosegui, passo successivo
    (?:usa|utilizza|scegli) quest[aeo] (?!candidat|person)\\S+(?: \\S+)?
    (?:consegna|spedisci) (?:a questo indirizzo|qui)`,
  leads: '(?:vai|procedi|continua|passa) (?:alla|al) (?:cassa|pagamento|spedizione|consegna|checkout)',
  basket: `
    aggiungi al (?:carrello|cestino), (?:torna al|vedi il|vai al|modifica il|modifica|aggiorna il|aggiorna) carrello
    carrello, aggiungi (?:alla|ai) (?:(?:lista|miei) )?(?:lista|preferiti|desideri), salva per dopo`,
  coupon: `
    (?:applica|aggiungi|usa|inserisci|riscatta) (?:(?:un|il|mio) )?(?:codice|coupon|buono|sconto|carta regalo).*
    ^applica$, codice sconto, codice (?:sconto|promo\\S*|promozionale), buono sconto`,
  finds: `
    cancella tutto$, cerca, domani$, dopo$, filtra, filtri, oggi$, ordina per, pertinenza, più economici, più recenti
    prezzo, prima$, punt[io] di ritiro, questa settimana, ricerca, ritiro in negozio, solo \\S+, successiv[io]$
    treni \\S+, trova, tutte$, tutti$, ultimi \\d+, usa la mia posizione, verifica disponibilità, vicino a
    (?:fino a|meno di|sotto|oltre)(?=[^\\p{L}]*\\d)`,
  shows: `
    componi, scrivi (?:un['’]|una )(?:e-?mail|mail), nuov[oa] (?:messaggio|e-?mail|mail)
    a (?:metà|doppia) velocità, a caso, a piedi, a[–-]z, accessibil\\S*, accorcia\\S*, affin\\S*, aggiorna$
    aggiungi (?:(?:a|al|alla|alle|ai|un|una|il|la|mio|mia|questo|altro|altra) )*(?:confronto|carrello|borsa|preferiti|lista|calendario|riga|colonna|bagaglio|tappa|opzione|promemoria|etichetta|coda|diapositiva|immagine|foto|testo|desideri)
    aggiungi (?:(?:un|una|un['’]|altro|altra) ?)*(?:foto|immagine|file|note?|indirizzo|persona|passeggero|riga|messaggio|destinatario|prodotto|allegato)
    aggiungi (?:un|una|un['’]|altr[oaie]|ancora)(?! ?(?:admin|membro|beneficiario|carta|utente|amico)).*
    aggiungi confezione, aggiusta\\S*, al mese, alfabetic\\S*, allarg\\S*, alleg\\S*, allinea, allontana, alterna
    alto.*, altr[oaie](?! uguale), andata e ritorno, andata$, animali ammessi, annuale, apri in .*, archivia
    ascolt\\S*, ascolta(?:re)?, attico, audio (?:sì|no|off|on), aument\\S+, avvicina, avvisami, balcone, bambin\\S*
    barra, biologic\\S*, blocca (?:intestazione|riga|colonna|riquadri).*, butta nel carrello, calcol\\S*
    calcola(?:re)?, camera (?:singola|doppia|familiare), capovolgi, carica, carica (?:foto|file|immagine|documento)
    casual\\S*, centra, cerc\\S*, che, che (?:cos['’]è|vuol dire|significa).*
    chi (?:vola|va|ha|gioca|viene|è|sono|fa|l['’]ha).*, chi l['’]ha.*, chiaro
    chiedi (?:delle|dei|della|del|sulle|sulla) .*, chiedi al, cita$, come (?:funziona|si|faccio|arrivo|calcol).*
    come(?! no), comprimi, confezione regalo, configura, confront\\S*, conosc\\S*, consulta
    continua (?:a |la |le |il )?(?:leggere|guardare|cercare|esplorare|lettura|visione|ricerca|giocare|modifica|navigare|parlare|scrivere)
    converti(?:re)?, copi\\S*, corregg\\S*, correlati, correttore, corsivo, cos['’]è.*
    cosa (?:copre|include|significa), cosa.*, cotone, crea (?:un )?promemoria, crescente, cuoio, curios\\S*
    da dove .*, da remoto, dai un['’]occhiata, dall['’]inizio, dare un.*, dare un['’]occhiata, decrescente, del giorno
    delicat\\S*, deseleziona\\S*, di (?:oggi|ieri), di recente.*, di seconda mano, diminui\\S+, dirett[oi], dizionario
    donna, dopo il, doppia.*, dov['’]è, dov['’]è.*, duplica, escludi .*, esempi.*, esercitati, espandi, esplor\\S*
    esporta, estratto conto, etichett[ae], evidenzia, evidenziare, fai una domanda, fai vedere.*, fammi vedere.*
    fianco a fianco, file$, filtr\\S*, fino, fissa (?:in|riga|colonna|messaggio|intestazione).*, font, giornaliero
    gira(?: la| il| foto|re)?, giustifica testo, grassetto, guard\\S*, guarda(?:re)?, guida alle taglie
    ho un (?:buono|codice|coupon).*, il (?:tessuto|materiale) .*, impar\\S*, importa
    in (?:autobus|bus|treno|auto|bici|aereo|metro), in (?:dettaglio|evidenza|grande|lista|euro|offerta)
    in (?:italiano|inglese|pdf), in (?:parole|linguaggio) .*, in (?:sintesi|breve), in alto, in basso, in presenza
    incoll\\S*, individua\\S*, indizio, ingrand\\S*
    inseri(?:sci|re) (?:riga|colonna|immagine|tabella|link|foto|nota|testo).*, inserisci, intorno.*, inverti, lana
    le clausole.*, legg\\S*, leggi(?:mi)?, lino, localizz\\S*, lucid\\S*, mattin\\S*
    meglio (?:annuale|mensile|al mese|all['’]anno), meno, meno \\S+, mensile, mescol\\S*
    metà (?:prezzo|porzione|velocità).*, metti (?:nel|in) (?:carrello|borsa|cestino della spesa).*, mezz[ao].*
    misura(?:re)?, mostr\\S*, musica (?:sì|no), nascond\\S*, nei negozi .*, nei preferiti
    nel (?:carrello|cestello|cesto)$, nel carrello.*, nella borsa, noce, non fumatori, non lett[ie], non mostrare
    nuova (?:ricerca|riga|colonna|pagina|linea), nuovo$, occult\\S*, opac\\S*, opzioni di consegna
    ordina (?:per|dal)\\b.*, ordina .*, ordina(?= per), organizza, oscura\\S* (?:saldo|importi|cifre|dati)\\S*
    osserva\\S*, paragon\\S*, passa a(?:lla|l)? (?:vista|modalità|mappa|lista|griglia|pagina|tema|foto)\\S*
    passa alla pagina.*, pausa, pdf, pelle
    per (?:prezzo|data|nome|mese|giorno|ora|settimana|zona|taglia|colore|marca|persona|anno|città), perché.*
    personalizza, piano terra, piccant\\S*, più, più (?:grande|piccol[oa]|chiar[oa]|scur[oa]|forte).*, più \\S+
    pomeriggi\\S*, posso, posticipa, potrebbe (?:piacerti|interessarti).*, precedent\\S*, precedenti?, presentazione
    prim[oaie], promemoria$, prossim[oaie], prossimamente.*
    prova (?:l['’]|il |la )?(?:audio|microfono|connessione|videocamera|suono).*
    prova (?:un['’]altra|un altro|la taglia), quale, quali, quando, quant[oaie], quant[oaie].*, quanto.*
    questo mese.*, raddrizz\\S*, raggrupp\\S*, recenti, regola, restring\\S*, riascolta, ricalcola(?:re)?
    ricarica (?:la )?pagina, ricondizionat\\S*, ricorda, riduci, rifletti, riformul\\S*, righe per pagina, riguarda
    rilegg\\S*, rimborsabil\\S*, rimpicciol\\S*, rinomina, riordina, ripass\\S*, ripercorr\\S*, ripet\\S*
    ripeti (?:brano|canzone|il brano|tutto).*, ripieg\\S*, riproduc\\S*, rispondi$, ritaglia, ritocc\\S*, ritorno$
    rivedi, rovere, ruota, salva (?:come )?bozza, salva (?:una copia|copia|come|in pdf|immagine|bozza|sul).*
    salva nei preferiti, salva per dopo, satellite, sbircia(?:re)?, scambia (?:partenza|città|date), scansiona
    scaric\\S*, schermo diviso, schermo intero, schiar\\S*, scopr\\S*, scorri, scur\\S*, segna(?:re)? (?:come|tutto)
    segui (?:il mio |l['’])ordine, segui (?:il |la )?(?:pacco|ordine|spedizione|consegna), seleziona tutto
    semplific\\S*, sent(?:i|ire)(?: .*)?, senza (?:audio|musica).*, seral\\S*, seta, settimanale, sfoca\\S*
    sfogli\\S*, sfoglia(?:re)?, silenzia (?:video|musica|audio|trailer), silenzios\\S*, simili, simul\\S*
    simula(?:re)?, solo, soltanto, soluzione, sospendi audio, sottolinea, speciali, spieg\\S*, sposta(?! nel cestino)
    spunta\\S*, stamp\\S*, standard, stim(?:a|are) .*, stima(?:re)?, sto solo.*, success\\S*, successiv[oaie]
    sul calendario, sulla mappa, svela\\S*, taglia testo, tema (?:scuro|chiaro), tempo (?:pieno|parziale)
    ti potrebbe.*, tipo di carattere, togli (?:la |le )?spunt\\S*, torna su, traccia, traduc\\S*, trov\\S*
    tutt[oaie] (?:il|la|i|gli|le), tutta la \\S+$, tutto il \\S+$, tutto in .*, ultim[oaie], un altro, un indizio
    un po['’].*, un['’]altra, un['’]occhiata, un[oa]? (?:in più|in meno|di più|di meno).*, una tantum, uomo
    usat[oaie], vai alla (?:riga|pagina|sezione).*, vedere.*, vedi\\S*, vegan\\S*, vegetarian\\S*, velluto, visita
    vista (?:mare|giardino), visualizz\\S*, voli diretti, volta pagina, z[–-]a
    (?:abbassa|alza) (?:il )?(?:volume|suono|audio).*, (?:aggiungi )?segnalibro
    (?:alla|al) (?:parte|punto|momento) .*, (?:dal|dalla|dai) (?:più|meno)\\b.*, (?:dividi|unisci) celle
    (?:i miei|le mie|i suoi|le sue|i nostri|le nostre) \\S+$, (?:metti|in) (?:grassetto|corsivo|seppia).*
    (?:nella|alla) lista desideri, (?:pasti|colazione|tasse|spese|parcheggio) inclus[oaie].*
    (?:senza|con)(?! (?:me|te|noi|voi|piacere|gioia|un abbraccio|affetto|amore|riserve|obiezion))
    (?:sotto|sopra|meno di|più di|fino a|oltre|da|a partire da) (?:i |il )?\\d.*
    (?:subito|diretto|direttamente|dritto) (?:alla|al|nel|ai|alle) .*
    (?:svuota|pulisci|cancella|azzera|reimposta) (?:il |i |la |le )?(?:modulo|camp[oi]|caselle|selezione|ricerca|date|filtri)
    (?:tappa|parte|passo|pagina|livello|capitolo|sezione|tratta) \\d+(?: di \\d+)?, .* (?:più|meno) \\S+$
    .* fallit[ie]$, .* nel tempo$
    .* per (?:categoria|tema|data|prezzo|taglia|nome|mese|anno|settimana|giorno|tipo|colore|marca|paese|regione|persona|porzione|materia)$
    .* spiegat[oa]$, \\d stelle.*, \\d+ (?:adulti?o?|persone|bambini), \\S+ (?:successiv[ao]|precedente)
    ^chi (?!ci).*, ^dove, aggiungi (?:alla|a) (?:lista dei desideri|wishlist|playlist|speciali)
    (?:avvisami|avvertimi|notificami|avvisatemi) (?:quando|se|del|della|al).*, indicazioni stradali
    (?:attiva|disattiva|togli|riattiva) (?:l['’])?(?:audio|suono|microfono)$
    (?:gira|volta|capovolgi) (?:la )?(?:carta|scheda|immagine|foto)
    (?:gestisci|personalizza|configura) (?:i |le )?(?:cookie|colonne|filtri|vista)
    vai a(?:l|lla|llo|i|gli|lle|ll['’]) ?(?:negozio|sito|profilo|scheda|pagina|sezione|elenco|lista|inizio|annuncio|catalogo|ricetta|video|mappa|calendario|articolo|prodotto|offerte|contenuto).*
    (?:gioca|prova|ascolta|guarda|riproduci) (?:ancora|di nuovo), metti in pausa
    prova virtuale, riproduzione casuale
    (?:post|articoli|annunci|messaggi|commenti) (?:più )?(?:vecchi|nuovi|recenti|precedenti|successivi)
    altri annunci.*
    salva (?:la |l['’]|questa |questo |il )?(?:ricerca|offerta|annuncio|ricetta|articolo|percorso|video|evento|luogo)
    (?:avvia|inizia|ferma) (?:il |la |l['’])?(?:timer|cronometro|tour|lezione|presentazione|video|quiz|tutorial|demo)
    (?:nuova|nuovo) (?:partita|gioco|ricerca|nota|documento|cartella|scheda), riprendi$, aggiungi (?:cc|ccn)
    fai il tour, segui la diretta, .* (?:simili|correlat[ie]|vicin[ei]|recenti|popolari|consigliat[ie])
    .* (?:gratis|gratuit[oa]|inclus[oa])$, (?:tutte le|tutti i|tutti gli) .*
    (?:sull['’]|sul |sulla )(?:autore|autrice|libro|azienda|luogo|venditore|prodotto|sito).*, chi .*
    (?:inverti|scambia) (?:partenza|origine|città|percorso|ordine|colori|andata).*, cosa .*, vist[oi] .*
    spesso comprati .*, gestisci (?:la |le |il |i )?(?:prenotazion[ei]|ordin[ei]|viagg[io])
    imposta (?:un )?promemoria, conosci .*, evita (?:pedaggi|autostrade|traghetti)`,
  looks: `
    (?:metti|butta) nel carrello, ascolt\\S*, cerc\\S*, confront\\S*, guard\\S*, legg\\S*, mostr\\S*, nascond\\S*
    spieg\\S*, traduc\\S*, vedi, visualizz\\S*, cosa, dove, perché, quanto, calcol\\S*, comprimi, consult\\S*
    convert\\S*, copi\\S*, esplor\\S*, esport\\S*, filtr\\S*, ingrandi\\S*, inseri\\S*, scansion\\S*, scaric\\S*
    scopri\\S*, espandi, stamp\\S*, tracci\\S*, verific\\S*, avvis(?:ami|atemi), avvertimi, notificami, salta(?:re)?
    vai a(?:l|lla|llo|i|gli|lle|ll['’])?, allinea, raggruppa, conta, disegna, informazioni su\\S*, chi, trova
    info su\\S*`,
  besides: `
    simili
    appartament[oi], dollari, euro
    ascensore, balcone, colazione, glutine, lattosio, piscina, terrazza, wifi, zucchero
    ieri, oggi, che, esce, quel, quelli, quelle, quello, \\p{L}\\p{L}\\p{L}+(?:ic[oaie]|iche|iv[oaie]|al[ei]|os[oaie]|ent[ei])
    avanzat[oaie], rapid[oaie], stradali, precedent[ei], desideri, diretta, reale, necessari[oae]?, elevat[oa]
    complet[oaie], personalizzat[oaie], conto, pioggia, \\p{L}\\p{L}+ibil[ei], griglia, migliori, per i, pazienti`,
  trusted: `metod[oi] di pagamento, beneficiar[ioa]+, destinatar[ioa]+, cont[oi] bancar[io]+, delegat[oi]`,
  handles: `
    apri, aprire, cambia, cambiare, modifica, modificare, scegli, scegliere, seleziona, selezionare
    usa, usare, utilizza`,
  views: `
    traduzione, documentazione, introduzione, illustrazione, collezione, animazione, navigazione, conclusione, compatibilità, capacità, nutrizione
    appartament
    abbinament, abbinamenti, accessibilità, accessor, accord[oi] musical, account, acquisti, adesiv, adult, aeroport
    affluenza, agenda, aiuto$, alba, albero genealogico, album, allegat, allegato, allenator, allergen, allergi
    alternativ, altezza, ambulator, amic[io], analisi, angolazion, anni, anno, anteprima, antipast
    apertur[ae] di gioco, api, arbitr, archivio, argoment, arm[ai], armatur, arriv[io], articol, artist, ascensor
    aspetto, assaggio, assenze, atmosfer, att[oi] primo, attes, attività, attor, attric, audio.*, autista, autobus
    autonomia, autor, avvis, azioni quotat, bacheca, bagagli, bagagliaio, bagaglio, bagn[oi], bambin[oi]$, bar
    base giuridica, batteria, battito, belvedere, beneficiari, benefit, benzina, bevand, bibliografia, bigliett
    bilancio, binari, binario, biografia, blog, book ordini, bord[oi], boss, bottin, bozz[ae], bran[oi], brochure
    budget, cabin, caffetteri, calcolator, calendari, calorie.*, cambio (?:manuale|automatico), camer[ae]
    camere? da letto, campegg, campionat, candel, cantina, capienza, capitol, carattere, caratteristic, carburant
    carico (?:del|cpu).*, carrozze, carrozzeria, carta dei vini, cartell, cartina, cast, castell, catalogo, catast
    categori, cell[ae], certificat, chat, checklist, chi siamo, chies[ae], chilometr, cifre, cim[ae], città
    classe energetica, classific, clausol, clima, clip, coda, codice, collaborator, collegament, collegio, colonn
    colonna sonora, colonnin, color, comand[oi], combo, come arrivare, comment[oi], commission, compagni[ae] aere
    compiti, composizion, concessionar, condizion, confront, connessioni, consegn, conservazione, consigli, console
    consum, contatt, contenut, contesto, contorn, contrasto, controlli, conversazion, convertitor, coordinate
    copertur, copp[ae], cornic, corridoio, corrier, corriere, cost[oi], cpu.*, criteri, cronologia, cruciverba, cucina
    cultura, cura, curv[ae], dat[ae], database, dati exif, definizion, descrizion, destinatari, dettagli, dettat
    diagnos, diagramm, diesel, dietro le quinte, differenz, dimension, dintorni, dipendenz, disco, discografia, disegn
    disponibilità, disposizion, distanz, distintiv, dividend, document, documenti richiesti, dolc[ie], domand[ae]
    dos[ei], dritto, durata, edizion, effett, effetti collaterali, elenco, elettric, entrate, episodi, equipaggiament
    ero[ei], error[ei], esam[ei], esclusion, esempi, esempio di calcolo, eserciz, esterni?, estratto, estrazion
    event[oi], faq, farmaci, fas[ei] lunar, fattur, fermat, fila, file(?! it), filial, filmografia, filtr, finestr
    finestra, finestrino, fodera, foglietto, follower, fond[oi], font[ei], format[oi], formazion, formazioni, formul
    foto, franchigi, fronte, galleria, garanzi, gener[ei], giardino, giorn, glossario, gomma, grafic, griglia, guida
    guide, hotel, ibrid, icon[ae], immagin, impostazion, incantesim, indicator, indice, indirizz, informativa
    informazion, infortun, infos?, ingredient, interessi, interni?, intervist, intestazion, inventario, isol[ae]
    isolament, istogramma, istruzion, itinerario, lag[oh], larghezza, lato, latte, lavora con noi, lavori in corso
    layout.*, lega, legenda, lessico, letter[ae], letti, letto, lettur[ae] contator, lezion, libretto, libri di testo
    libro bianco, licenz, linea di tendenza, lingua, lingue, lista, livell, livell[oi], log, loop, lordo, lotto
    lunghezza, manuale, mappa, marcator, mare[ae], margin, material, materiale, mattina, media, medic[io], membri
    memoria, mensa, menù?, mese, mesi, meteo, metric, metro, mirino, mission, misur, modalità, modell, modifiche
    modul[oi], momenti, moss[ae] giocat, mostr[oi], motiv[oi], motore, moviment, muse[oi], negozi, netto, neve
    nom[ei], nota a piè, note (?:di rilascio|della patch), note legali, notific, notizi, novità, numer[oi]
    obbligazion, occupazion, offert[ae], ombr, opinion, opuscol, opzion, ora, orari, ordini, ore, origin[ie], oroscopo
    ospit, pacch, pacco, paese, paesi, pagell, pagella, pagelle, pagina, pagine, panorama, panoramica, parc[oh]
    parcheggi, parol[ae], partecipant, partenz, partner, passagg, passegger, passi$, pasti, pasto, pedagg, pedigree
    pennell, percors, periodo, personagg, peso, pian[oi], piantina, piste, planimetri, playlist, pneumatic, polizz
    pollin, pomeriggio, ponte, portafoglio, porte? usb, porzion, posizione, posizioni aperte, posologia
    post in evidenza, post[oi] a sedere, posta in arrivo, posti auto, posti? a sedere, posto auto
    posto(?! (?:mio|preso))\\p{L}?$, potenza, pozion, preferenz, preparazione, prese(?!nt), pressione, previsioni, prezz
    prima e dopo, primi, primo piano, privacy, pro e contro, probabilità, prodott, profil, profondità, programma
    progress, promozion, pronuncia, prospettive, prov[ae] fallit, provenienza, puntat, punteggi
    punti (?:forti|deboli), punti di interesse, punzone, qualità, quantità, quartiere, quota, quote storiche
    raccolt[ae], raccomandazion, radar, radiografi, ram[oi], rapport[oi], rat[ae], razza, recapit, recension, record
    referti?, region, regist, registro, registro (?:errori|attività).*, regol[ae], regolament, relator, report
    requisit, resi, reso, rete, retribuzion, retro, riassunto, ricerche, ricett, ricevut, riepilogo, riga, righe
    ripartizion, riscaldament, risparmi, risposte?, ristorant, risultat, risultati, ritaglio, ritornell, ros[ae]
    rovescio, rumor, sala.*, saldo, sals, scacchier, scadenz, scala, scali, scalo, scatti, scen[ae], scheda, schizz
    scont[oi], scontri, scontrin, scorciatoi, scort[ae], script, scuole, secondi, sed[ei], seggiolino, sensor, sentier
    sera, serie, server, servizi, settiman, sezion, simulator, sinonim, sinossi, sintom, skin, sole, soluzioni, sonno
    sottotitol, spartit, spazio.*, specifica, specifiche, spedizion, spes[ae], spese?, spiagg, spiegazion, sportell
    squadr, squadra, squadre, stadi, stagion, stampa e media, statistic, stato, statut, stazion, stima, stipendio
    storico, strof, strument[oi] di disegno, struttura, suggeriment, suola, tabell, tacco, tag, taglia, tagliand
    taglie, taglio, tariff, tass[oi], tavol[ae] delle, tavolozz, tema, temi, temp[oi] d['’]attesa, temperatur, tempi?
    tempi? di cottura, tempo.*, tendenz, terapi, terminal, termini, tessut, test, test[oi], testimonianz, texture
    ticket aperti, titol[oi], tonalità, tono, tour, traffico, traghett, tragitto, trailer, tram, trama, transazion
    trascrizion, tratt[oi], tren[oi], trofe, turni, tutorial, utensil, vacanz, vaccin, vagon, valori nutrizionali
    valuta, valutazion, vantaggi, variabil, variant, varietà, vecchi, velocità, venditor, vento, verbal[ei], verdetto
    vernic, version, viaggi, viaggiator, vicinato, video, vignett, vini, visita virtuale, visite, vista, vocabolario
    vol[oi], volume, voti, weekend, zona, zoom, domande, località, descrizione, politica, controllo, marche
    significat, movimenti, fermate, unità, intervallo, fascia, statistiche, documenti, conteggio
    date, informazioni, commenti, somma, tipo, timer, equalizzatore, spettacol`,
  closes: `
    faccio (?:ancora )?un (?:altro )?giro, (?:ops.? )?ho sbagliato (?:tasto|pulsante)
    annulla$, capito, chiedi(?:me)?(?:lo)? .*(?:domani|dopo|più tardi), ci penso(?! io).*, ci ripenso
    continua (?:lo shopping|gli acquisti|a fare acquisti), deseleziona, ho cambiato idea, ho capito, home, ignora
    indietro, inizio, lascia (?:perdere|stare|così).*, meglio di no, nascondi, no grazie, no$
    non (?:fa per me|è il mio (?:stile|genere)|è la mia taglia)
    non (?:ora|oggi|adesso|mi interessa|ancora|mostrare|annullare|eliminare|inviare|cancellare|più).*, ok.? capito
    ok.? ho capito, più tardi, preferisco (?:restare|di no|aspettare).*, resta qui, restare, resto.*, ricordamelo.*
    rimango.*, ripristina selezione, salta, sto solo (?:guardando|curiosando), torna, un['’]altra volta
    (?:magari|forse|meglio) (?:dopo|più tardi|un['’]altra volta|domani)
    (?:mantieni|tieni) (?:(?:il|la|l['’]|i|le|mio|mia|questo|questa) ?)*(?:account|conto|abbonamento|piano|offerta|ordine|prenotazione|appuntamento|impostazioni|modifiche|bozza|versione|contratto)
    no.? grazie.*
    (?:chiudi|chiudere) (?:(?:il|la|i|le|l['’]|questa|questo) ?)?(?:menù?|finestra|dialogo|scheda|schede|pannello|anteprima|dettagli|filtri|mappa|ricerca|calendario|galleria|immagine|foto|video|lettore|notifica|messaggio|avviso|annuncio|nota|aiuto|lista|commenti|carrello|legenda|editor)$
    chiudi$, chiudere$`,
};
