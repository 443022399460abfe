import { either } from '../words.ts';
import type { Language } from './words.ts';

const ACTS = either(`
  attiva(?:re)?, disattiva(?:re)?, riavvia(?:re)?, avvia(?:re)? (?:il |la |l['’])?(?:istanza|servizio|server|campagna|diretta), arresta(?:re)?, termina(?:re)?, distruggi, esegui(?:re)?, installa(?:re)?, aggiorna ora, ripristina(?:re)?
  richiedi, candidati, invia candidatura, iscriviti, iscrivimi, registrati, crea (?:un |il mio )?account, prenota (?:un |una )?(?:visita|appuntamento), vota, segnala, sospendi, espelli, unisciti, partecipa, lascia (?:il )?gruppo
  (?:accetta|rifiuta) (?:l['’]|il |la )?(?:invito|richiesta|offerta|condizioni|proposta), chiama`);
const CHANGES = either(`
  sostituisci, sovrascrivi, approva, unisci, condividi, invita, revoca, firma, inoltra, abbonati, blocca (?:utente|contatto|numero)`);
const ALONE = either('segui, non seguire più, mi piace, accetta, rifiuta');

export const ITALIAN: Language = {
  names: `
    (?:rimuovi|elimina|cancella|azzera) (?:tutti )?(?:i |il )?(?:filtri|codice|coupon), (?:rimuovi|elimina|togli) (?:.+ )?dal carrello, trova e sostituisci, ^sostituisci con, ^unisci celle, elementi eliminati
    (?:metod[oi]|data|stato|storico|cronologia) (?:di |del |dei |degli )(?:pagament[oi]|ordin[ei]|acquist[oi]), porta (?:in fondo|indietro), invia dietro`,
  pays: `
    paga(?:re)?, pagamento, dona(?:re)?, fai (?:una |un['’])?(?:donazione|offerta), invia denaro, ricarica(?: (?:la |il )?(?:credito|carta|conto))?
    (?:fai|effettua|esegui|conferma|disponi) (?:il |un |la )?(?:bonifico|pagamento|ricarica)`,
  orders: `
    compra(?:re)?, acquista(?:re)?, ordina(?:re)? ora, ordina(?! per)$, prenota ora
    (?:concludi|completa|conferma|invia|effettua|finalizza|termina) (?:(?:l['’] ?|il |la |il mio |il tuo ))?(?:ordine|acquisto|prenotazione)`,
  deals:
    '^prenota, ^noleggia, ^affitta, ^rinnova, ^vendi, ^investi, ^scommetti, ^rimborsa, ^prova gratis, prova gratuita, ^iscriviti',
  sends: `inoltra messaggio, manda(?:re)?, trasmetti, 
    invia(?:re)?, spedisci, pubblica(?:re)?, conferma(?:re)?, trasferisci, ^consegna(?: (?:il |la )?(?:compito|lavoro|prova))?$, commenta
    (?:lascia|aggiungi|scrivi) (?:un |una )?(?:commento|recensione)`,
  deletes: `cancellati, recedi, togli, elimina tutto, abbandona modifiche, 
    elimina(?:re)?, cancella(?:re)?, rimuovi, rimuovere, cestina(?:re)?, sposta nel cestino, svuota(?:re)?, disinstalla(?:re)?, disdici, disdire, scarta, non salvare
    esci(?: dall['’]account)?$, disconnetti(?:ti)?, reimposta(?:re)?, formatta (?:il |la )?(?:disco|unità|scheda|volume), butta via
    annulla (?:(?:il|la|l['’]|questo|questa|mio|mia) ?)*(?:abbonamento|ordine|prenotazione|appuntamento|iscrizione|viaggio|volo|bonifico|pagamento)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:filtri|ricerca|modalità|notifiche|sottotitoli|finestra)(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| e) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    (?:cambia|modifica|reimposta|reimpostare)(?: la| tua| mia)* password, verifica in due passaggi, autenticazione a due fattori, impostazioni di sicurezza
    chiave di (?:sicurezza|accesso), codic[ei] di (?:recupero|backup), password (?:per|dell['’])(?: le)? ?app, token di accesso, autorizza(?:re)?
    (?:concedi|consenti) (?:l['’])?accesso, (?:elimina|chiudi|cancella)(?: il| mio| tuo| l['’])* ?account`,
  yes: 'sì',
  saves: `salva, salva modifiche`,
  clears: `cancella tutto, azzera, reimposta`,
  sums: `totale, subtotale, da pagare, importo totale, importo dovuto`,
  costs: `importo, prezzo, paga, quantità, costo, spese`,
  goesOn: 'continua, avanti, procedi, successivo, prosegui, passo successivo',
  leads: '(?:vai|procedi|continua|passa) (?:alla|al) (?:cassa|pagamento|spedizione|consegna|checkout)',
  basket: `
    aggiungi al (?:carrello|cestino), (?:torna al|vedi il|vai al|modifica il|modifica|aggiorna il|aggiorna) carrello, carrello
    aggiungi (?:alla|ai) (?:(?:lista|miei) )?(?:lista|preferiti|desideri), salva per dopo`,
  coupon:
    '(?:applica|aggiungi|usa|inserisci|riscatta) (?:(?:un|il|mio) )?(?:codice|coupon|buono|sconto|carta regalo).*, applica, codice sconto',
  finds: `(?:fino a|meno di|sotto|oltre)(?=[^\\p{L}]*\\d), 
    cerca, ricerca, filtra, filtri, ordina per, più economici, più recenti, prezzo, solo \\S+, cancella tutto$, pertinenza, verifica disponibilità`,
  shows: `scorri, torna su, rinomina, ricarica pagina, ingrandire, informazioni, info, vista, dimensione, elenco, griglia, scopri, configura, personalizza, regola, sospendi audio, \\S+ (?:successiv[ao]|precedente), espandi, comprimi, riduci, carattere, tipo di carattere, font, proprietà, preferenze, salva come, seleziona tutto, duplica, esporta, importa, schermo intero, ripeti, pausa, aumenta, diminuisci, esplora, sfoglia, consulta, ruota, ritaglia, trova, ordina(?= per), posticipa, etichett[ae], sposta(?! nel cestino), file, strumenti, impostazioni, notifiche, account, profilo, correggi, 
    mostra, vedi, visualizza, guarda, nascondi, dettagli, dettaglio, più, altro, altri, meno, scopri, leggi, apri(?! un conto), anteprima, confronta, stampa, scarica, ingrandisci, ascolta, riproduci, recensioni, descrizione, taglie?, color[ei]
    guida alle taglie, foto, immagini, mappa, aiuto, contatti, condizioni, termini, privacy, scegli, seleziona, cambia, modifica, rinomina, copia, carica, aggiorna, calcola, precedente, pagina successiva, riepilogo
    allega, emoji, inserisci, grassetto, corsivo, formato, menu, aggiungi (?:(?:un|una|un['’]|altro|altra) ?)*(?:foto|immagine|file|note?|indirizzo|persona|passeggero|riga|messaggio|destinatario|prodotto|allegato), salva (?:come )?bozza
    rispondi$, segna come, archivia, traduci, fattura, segui (?:il mio |l['’])ordine, usa un['’]altra, fai una domanda`,
  closes: `chiudi (?:il |la |l['’])?(?:popover|pannello|scheda|filtri|immagine|mappa|aiuto|messaggio|ricerca|avviso), 
    annulla$, chiudi$, chiudi (?:menu|finestra|il menu|la finestra), torna, indietro, no$, no grazie, non ora, più tardi, salta, ignora, mantieni, ripristina selezione, deseleziona, ho capito, inizio, home
    continua (?:lo shopping|gli acquisti|a fare acquisti)`,
};
