import { either } from '../words.ts';
import type { Language } from './words.ts';

const ACTS = either(`
  bereitstellen, ausrollen, deployen, aktivieren, beenden, zurückrollen, wiederherstellen, neu starten, neustarten, herunterfahren, zerstören, vernichten, ausführen, stilllegen, auflösen
  bewerben, beantragen, anfordern, übertragen, freischalten, sperren, entsperren, zustimmen, annehmen, ablehnen, registrieren, termin buchen, vereinbaren, installieren, jetzt aktualisieren, abstimmen
  beitreten, teilnehmen, anrufen, erteilen, konto erstellen, missbrauch melden, rauswerfen, stoppen, verlassen, austreten, akzeptieren, zusagen`);
const CHANGES = either(`
  ersetzen, überschreiben, genehmigen, freigeben, teilen, einladen, widerrufen, entziehen, unterschreiben, unterzeichnen, signieren
  weiterleiten, abonnieren, zusammenführen, mergen, blockieren, gruppe verlassen`);
const ALONE = either('folgen, nicht mehr folgen, entfolgen, gefällt mir, melden, buchen');
const NOT = either(`
  alle[sn]?, filter, suche, vollbild, vollbildmodus, präsentation, bearbeitung, vorschau, modus, dunkelmodus, ansicht, benachrichtigungen, ton, untertitel, cookies, fenster`);

export const GERMAN: Language = {
  verbsLast: true,
  names: `
    gesendet, (?:filter|gutschein|gutscheincode|rabatt) (?:zurücksetzen|entfernen|löschen), aus (?:dem|der) (?:warenkorb|einkaufswagen|merkliste) (?:entfernen|löschen|nehmen), suchen (?:und|&) ersetzen, ^ersetzen durch, ^zellen zusammenführen
    (?:zahlung|überweisung|buchung|bestellung)s?-?(?:sdatum|sart|sarten|sstatus|smethoden?|sverlauf|sübersicht), ^bestellungen$`,
  pays: `
    bezahlen, zahlen, zahlung, überweisen, überweisung, spenden, aufladen, mitbieten, jetzt bieten, gebot abgeben, geld senden
    (?:zahlungspflichtig|kostenpflichtig)(?: \\S+)*`,
  orders: `^(?:kaufe|bestelle)(?: jetzt)?$, erwerben, jetzt zugreifen, 
    kaufen, bestellen, jetzt buchen, (?:bestellung|kauf|buchung|auftrag) (?:\\S+ )?(?:abschließen|abschicken|absenden|aufgeben|bestätigen|absetzen|erteilen|ausführen)
    (?:verbindlich|fest) (?:buchen|reservieren|bestellen), ^überweisung ausführen`,
  deals: `
    (?:gratis|kostenlos) (?:testen|ausprobieren), probe(?:monat|abo) starten, reservieren, buchen, mieten, verlängern
    vertrag abschließen, tickets? sichern, wetten, verkaufen, erstatten, investieren`,
  sends: `^(?:sende|sende ab|bestätige|schicke ab)$, raussenden, übermitteln, losschicken, mitteilen, (?:versuch|quiz|klausur|abstimmung) abgeben, 
    senden, absenden, versenden, abschicken, verschicken, einreichen, veröffentlichen, bestätigen, ^abgeben$
    (?:aufgabe|arbeit|test|prüfung|lösung|stimme|bewertung|kommentar|angebot) abgeben
    (?:beitrag|antwort|kommentar|thema|nachricht|bewertung|anzeige) (?:erstellen|schreiben|eintragen|hinzufügen|speichern)`,
  deletes: `^lösche$, abo beenden, austragen, abwählen und löschen, beseitigen, herausnehmen, 
    löschen, entfernen, papierkorb, leeren, abmelden, deinstallieren, zurücksetzen, nicht speichern, nicht sichern, wegwerfen
    verwerfen, kündigen, abbestellen, stornieren, deaktivieren, (?:laufwerk|datenträger|festplatte|karte|stick|volume|partition) formatieren
    (?:termin|reservierung|buchung|bestellung|teilnahme|treffen|besprechung|reise|abo|mitgliedschaft) (?:absagen|beenden|abbrechen|aufheben), ^absagen$`,
  acts: new RegExp(
    [
      `^(?!(?:.* )?(?:${NOT}) )(?:\\S+ ){0,3}(?:${ACTS})$`,
      `^(?:[^,&]{1,20}(?:,| &| und) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)|(?<![\\p{L}\\p{N}])(?:${CHANGES})$`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    passwort (?:ändern|zurücksetzen), kennwort (?:ändern|zurücksetzen), zwei-?faktor\\S*, zwei-?schritt\\S*, sicherheitseinstellungen
    sicherheitsschlüssel, zugriffsschlüssel, wiederherstellungscodes?, backup-?codes?, app-?passwort, zugriffstoken, autorisieren
    zugriff (?:gewähren|erlauben|zulassen), (?:konto|account) (?:löschen|schließen|auflösen)`,
  yes: 'ja',
  saves: `speichern, änderungen speichern, sichern`,
  clears: `alle löschen, alles löschen, zurücksetzen, leeren`,
  sums: `gesamt, gesamtsumme, gesamtbetrag, gesamtpreis, summe, zwischensumme, endbetrag, rechnungsbetrag, zu zahlen, zu zahlender betrag, total, fällig`,
  costs: `betrag, summe, preis, gesamt, zahl, gebühr, anzahl, menge`,
  goesOn: 'weiter, fortfahren, nächster schritt, fortsetzen',
  leads: '(?:weiter )?zur kasse(?: gehen)?, weiter zu[rm] (?:kasse|zahlung|bezahlung|versand|lieferung)',
  basket: `
    in den (?:warenkorb|einkaufswagen)(?: legen)?, (?:warenkorb|einkaufswagen) (?:bearbeiten|ansehen|anzeigen|ändern|aktualisieren)
    (?:zum|zurück zum) (?:warenkorb|einkaufswagen), warenkorb, merken, auf (?:die|den) (?:merkliste|merkzettel|wunschliste|wunschzettel), vormerken`,
  coupon: `
    (?:gutschein|gutscheincode|rabattcode|code|aktionscode|geschenkkarte) (?:einlösen|anwenden|eingeben|hinzufügen|prüfen), einlösen, gutschein, anwenden`,
  finds: `(?:bis|unter|über|ab)(?=[^\\p{L}]*\\d), 
    suchen, suche, filtern, filter, sortieren, sortierung, eingrenzen, alle filter, nur \\S+, günstigste, neueste, preis, verfügbarkeit prüfen, ergebnisse anzeigen, beliebteste, relevanz`,
  shows: `nach oben, zum anfang, scrollen, verstecken, ansicht, schriftgröße, informationen, info, infos, wähle, wählen sie, zeige, ändere, entdecken, konfigurieren, personalisieren, neu berechnen, liste, rasteransicht, mehr dazu, nächste[rs]?, vorherige[rs]?, vorige[rs]?, erweitern, minimieren, schrift, schriftart, eigenschaften, einstellungen, druckvorschau, seitenansicht, speichern unter, duplizieren, exportieren, importieren, durchsuchen, vollbild, wiederholen, pause, wiedergabe, alles auswählen, abspielen, drehen, zuschneiden, schlummern, zurückstellen, label, markieren, verschieben, extras, datei, einstellungen, benachrichtigungen, konto, profil, link kopieren, korrigieren, herunterladen, 
    anzeigen, zeigen, ansehen, anschauen, ausblenden, einblenden, details?, mehr, weniger, mehr erfahren, weiterlesen, lesen, öffnen, aufklappen, zuklappen, schnellansicht, vorschau
    vergleichen, drucken, herunterladen, speichern unter, vergrößern, abspielen, anhören, bewertungen, beschreibung, größe, größentabelle, farbe, fotos?, bilder, karte, hilfe, kontakt, agb, datenschutz
    wählen, auswählen, ändern, bearbeiten, anpassen, umbenennen, aktualisieren, kopieren, (?:neu|mehr|weitere) laden, berechnen, vorherige[rs]?, nächste (?:seite|woche), nächster (?:tag|monat), ältere, neuere
    anhängen, datei anhängen, emoji, einfügen, (?:notiz|foto|bild|datei|adresse|person|reisende[nr]?|artikel|zeile|empfänger|anhang|produkt|gepäck|nachricht)s? hinzufügen, fett, kursiv, format, menü, entwurf speichern, als entwurf speichern, antworten, als gelesen markieren, archivieren, übersetzen, rechnung, frage stellen, benachrichtigen, verfolgen`,
  closes: `verstanden, alles klar, ausblenden, zurückkehren, (?:popover|hinweis|tab|seitenleiste|filter|bild|karte|details|meldung) schließen, 
    ^abbrechen$, ^schließen$, (?:fenster|menü|suche|dialog|vorschau) schließen, ^zurück, zurück zu[rm]? .*, nein, nein danke, später, nicht jetzt, vielleicht später, überspringen, behalten, rückgängig, verstanden, einkauf fortsetzen, weiter einkaufen, weiter shoppen, auswahl aufheben, startseite`,
};
