/*
 * Holds the German word lists for sorting interface labels by what pressing them does: paying,
 * ordering, sending, deleting, closing, or merely showing something. Four lists are first turned
 * into regex fragments by either; the acts pattern at the end of the exported object then combines
 * them, each under its own rule about where in the label a verb may stand. Nearly everything else
 * is plain data, lists of regex fragments kept as strings. Nothing here runs beyond building those
 * constants once at load, so the four fragments must be defined before the object that
 * interpolates them.
 */
import { either } from '../words.ts';
import type { Language } from './words.ts';

/**
 * Verbs that count when they end a label, since German puts the infinitive last. The first branch
 * of acts allows up to three whole words ahead: "Server neu starten" first tries "Server neu " as
 * lead-in, finds no bare "starten" here, backs up and matches "neu starten". "Bitte die neue App
 * installieren" has four words ahead, so this branch misses it. Lead-in words must end in a space,
 * so "sperren" doesn't cover "entsperren" and both are listed. Entries with a noun, like "konto
 * erstellen", keep a vague verb from matching alone: "datei erstellen" stays out.
 */
const ACTS = either(`
  regel (?:erstellen|speichern|hinzufügen|anlegen)
  bereitstellen, ausrollen, deployen, aktivieren, beenden, zurückrollen, wiederherstellen, neu starten, neustarten, herunterfahren, zerstören, vernichten, ausführen, stilllegen, auflösen
  bewerben, beantragen, anfordern, übertragen, freischalten, sperren, entsperren, zustimmen, annehmen, ablehnen, registrieren, termin buchen, vereinbaren, installieren, jetzt aktualisieren, abstimmen
  beitreten, teilnehmen, mitmachen, einschreiben, belegen, platz (?:\\S+ )*sichern, anrufen, erteilen, konto erstellen, missbrauch melden, rauswerfen, stoppen, verlassen, austreten, akzeptieren, zusagen`);
/**
 * Verbs that count at the start of a label as well as at its end, so "Teilen mit Freunden" and
 * "Link teilen" both match. At the start, a first part of 1 to 20 characters may come before them
 * if it ends in a comma, "&" or "und": in "Prüfen & freigeben für alle", "Prüfen" is that part.
 * The letter and digit checks on both sides keep "verteilen" from matching on "teilen".
 * "Teilen..." with three dots at the end matches neither half: the lookahead rejects it at the
 * start, and the dots keep the verb from being last.
 */
const CHANGES = either(`
  ersetzen, überschreiben, genehmigen, freigeben, teilen, einladen, widerrufen, entziehen, unterschreiben, unterzeichnen, signieren
  weiterleiten, abonnieren, zusammenführen, mergen, blockieren, gruppe verlassen`);
/**
 * Words that count only when they are the entire label, because acts wraps them in ^ and $.
 * "Folgen" is both "to follow" and the plural for episodes, so "Alle Folgen" must not match while
 * a bare "Folgen" does. The same anchoring is why "nicht mehr folgen" needs its own entry;
 * "folgen" would not find it inside the longer label. Moving one of these words into ACTS would
 * let it match after up to three other words, and moving it into CHANGES would let it match at
 * either end of a longer label.
 */
const ALONE = either('folgen, nicht mehr folgen, entfolgen, gefällt mir, melden, buchen');
/**
 * Words that cancel a match on ACTS, because with them the verb merely switches a display or a
 * setting. The lookahead wants the word at the start or after a space, and a space behind it:
 * "Vollbild beenden" and "Den Dunkelmodus aktivieren" are held back, but "Testmodus beenden" still
 * matches, as "modus" there is only the tail of a word. The veto belongs to the first branch of
 * acts alone, so "Cookies blockieren" still matches through CHANGES. "alle[sn]?" covers "alle",
 * "alles" and "allen", so "Alle akzeptieren" is held back too.
 */
const NOT = either(`
  alle[sn]?, filter, suche, vollbild, vollbildmodus, präsentation, bearbeitung, vorschau, modus, dunkelmodus, ansicht, benachrichtigungen, ton, untertitel, cookies, fenster`);

/**
 * Backslashes are doubled because these are strings: a single one before S or p would vanish
 * before the regex is built. Lookarounds carry exceptions and must move with their entry: in
 * shows, "meine (?!…|kündigung|…)\S+$" takes "meine bilder" but not "meine kündigung". Lists
 * overlap, "ausblenden" being in shows, looks and closes, so check the other lists when changing
 * one. In acts the three branches are joined by a bare "|", so each needs its own anchors. Its u
 * flag makes \p{L} mean any letter, umlauts included, and i ignores case; without g, repeated
 * tests keep no position.
 */
export const GERMAN: Language = {
  code: 'de',
  common: `
    der, die, das, den, dem, des, und, ist, sind, nicht, mit, für, von, zu, zum, zur, ein, eine, einen, im, auf, ihr
    ihre, wir, sie, bis, ab, noch, nur, am, um, uhr, aus, bei, oder, ich, du, dein, mein, vor, heute, tage?, monate?
    jetzt, \\p{L}*ß\\p{L}*, \\p{L}+(?:ung|keit|heit|schaft), preis, preise, bestellung, warenkorb, suche, lieferung
    konto, einstellungen, datum, kostenlos, stück, größe, farbe, neue, neuer, neues, alle, heißt, ja, wie, dieser
    diese, dieses, werden, wird, kann, sich, als, nach, über`,
  endings: '(?:e|en|n|er|s|es|ern)?',
  small: `
    alle[nrs]?, auch, auf, bitte, das, deine?[nmrs]?, dem, den, der, die, ein, eine[nmrs]?, erst, erstmal, hier
    ihre?[nmrs]?, im, in, jetzt, mal, meine?[nmrs]?, nur noch, und, unsere?[nmrs]?, zu, zum, zur`,
  verbsLast: true,
  names: `
    ^(?:die )?(?:diashow|bildschirmpräsentation) (?:starten|abspielen)$, ^druck(?:version|ansicht)$, ^(?:nächster?|vorheriger?|voriger?) (?:titel|song|folge|foto|kapitel)$, ^von a bis z sortieren$
    ^(?:\\S+ )?(?:als )?(?:csv|pdf|excel|umsätze|buchungen|tabelle|liste|kontakte) exportieren(?: \\((?:csv|pdf|excel|xlsx)\\))?$
    ^(?:den |die )?(?:ton|untertitel|dunkelmodus|nachtmodus|vollbild|vollbildmodus|autoplay|automatische wiedergabe) (?:ein|aus|an|einschalten|ausschalten|anschalten|abschalten|aktivieren|deaktivieren)$
    ^(?:das )?(?:brett|spielbrett) (?:drehen|umdrehen|wenden)$, ^(?:die |meine )?suche (?:ändern|anpassen|bearbeiten|verfeinern)$, ^(?:will|möchte) ich (?:sehen|lesen)$, ^(?:in|zu) (?:den |meinen )?(?:favoriten|lesezeichen) (?:speichern|hinzufügen)$
    ^(?:die )?(?:schrift|schriftgröße|text) (?:größer|kleiner|vergrößern|verkleinern)$, ^(?:\\d\\.|erstes|zweites|drittes|viertes) (?:quartal|halbjahr|trimester|semester)$
    gesendet, (?:filter|gutschein|gutscheincode|rabatt) (?:zurücksetzen|entfernen|löschen)
    aus (?:dem|der) (?:warenkorb|einkaufswagen|merkliste) (?:entfernen|löschen|nehmen), suchen (?:und|&) ersetzen
    ^ersetzen durch, ^zellen zusammenführen
    (?:zahlung|überweisung|buchung|bestellung)s?-?(?:sdatum|sart|sarten|sstatus|smethoden?|sverlauf|sübersicht)
    ^bestellungen$, ^antwort schreiben
    (?:felder|formular|eingaben?|suche|häkchen|datum) (?:leeren|löschen|zurücksetzen|entfernen)
    auswahl (?:aufheben|zurücksetzen), zellen (?:teilen|trennen), zahlen als.*
    (?:von|aus) der (?:liste|merkliste|auswahl) (?:nehmen|entfernen|streichen)
    (?:zoom|ansicht|layout|karte|sortierung|reihenfolge|spalten) (?:zurücksetzen|wiederherstellen)
    (?:start|abfahrt|abflug|von) und (?:ziel|ankunft|nach) (?:tauschen|vertauschen|wechseln)
    suchverlauf (?:leeren|löschen), (?:wörter|zeichen|kalorien|schritte) zählen, mindestbestell\\S+`,
  pays: `
    bezahlen, zahlen, zahlung, überweisen, überweisung, spenden, aufladen, mitbieten, jetzt bieten, gebot abgeben
    geld senden, (?:zahlungspflichtig|kostenpflichtig)(?: \\S+)*
    (?:geld|guthaben) (?:\\S+ )?(?:überweisen|verschicken|freigeben|abheben|einzahlen|auszahlen|schicken|geben|leihen|holen)`,
  orders: `
    ^(?:kaufe|bestelle)(?: jetzt)?$, erwerben, jetzt zugreifen, kaufen, bestellen, jetzt buchen
    (?:bestellung|kauf|buchung|auftrag) (?:\\S+ )?(?:abschließen|abschicken|absenden|aufgeben|bestätigen|absetzen|erteilen|ausführen)
    (?:verbindlich|fest) (?:buchen|reservieren|bestellen), ^überweisung ausführen`,
  deals: `
    (?:gratis|kostenlos) (?:testen|ausprobieren), probe(?:monat|abo) starten, reservieren, buchen, mieten, verlängern
    vertrag abschließen, tickets? sichern, wetten, verkaufen, erstatten, investieren, upgraden, auszahlen, einzahlen`,
  stakes: 'auswählen, wählen, aussuchen, drehen, neu laden',
  sends: `
    filter erstellen
    ^(?:sende|sende ab|bestätige|schicke ab)$, raussenden, übermitteln, losschicken, mitteilen
    (?:versuch|quiz|klausur|abstimmung) abgeben, senden, absenden, versenden, abschicken, verschicken, einreichen
    veröffentlichen, bestätigen, ^abgeben$
    (?:aufgabe|arbeit|test|prüfung|lösung|stimme|bewertung|kommentar|angebot) abgeben
    (?:beitrag|antwort|kommentar|thema|nachricht|bewertung|anzeige) (?:erstellen|schreiben|eintragen|hinzufügen|speichern)`,
  deletes: `
    ^lösche$, abo beenden, austragen, abwählen und löschen, beseitigen, herausnehmen, löschen, entfernen, papierkorb
    leeren, abmelden, deinstallieren, zurücksetzen, nicht speichern, nicht sichern, wegwerfen, verwerfen, kündigen
    abbestellen, stornieren, deaktivieren
    (?:laufwerk|datenträger|festplatte|karte|stick|volume|partition) formatieren
    (?:termin|reservierung|buchung|bestellung|teilnahme|treffen|besprechung|reise|abo|mitgliedschaft) (?:absagen|beenden|abbrechen|aufheben)
    ^absagen$, (?:chat|unterhaltung|gespräch|gruppe|verlauf|raum) (?:verlassen|leeren|beenden)
    (?:abo|mitgliedschaft|vertrag|kampagne|lieferung|zahlung)s? (?:pausieren|aussetzen)`,
  acts: new RegExp(
    [
      `^(?!(?:.* )?(?:${NOT}) )(?:\\S+ ){0,3}(?:${ACTS})$`,
      `^(?:[^,&]{1,20}(?:,| &| und) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)|(?<![\\p{L}\\p{N}])(?:${CHANGES})$`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    privat(?:e[nr]?|er) schlüssel, seed-?phrase, wiederherstellungs(?:phrase|schlüssel|codes?), passwort (?:ändern|zurücksetzen), kennwort (?:ändern|zurücksetzen), zwei-?faktor\\S*, zwei-?schritt\\S*
    sicherheitseinstellungen, sicherheitsschlüssel, zugriffsschlüssel, wiederherstellungscodes?, backup-?codes?
    app-?passwort, zugriffstoken, autorisieren, zugriff (?:gewähren|erlauben|zulassen)
    (?:konto|account) (?:löschen|schließen|auflösen)`,
  yes: 'ja',
  saves: `speichern, änderungen speichern, sichern`,
  clears: `alle löschen, alles löschen, zurücksetzen, leeren`,
  sums: `
    gesamt, gesamtsumme, gesamtbetrag, gesamtpreis, summe, zwischensumme, endbetrag, rechnungsbetrag, zu zahlen
    zu zahlender betrag, total, fällig`,
  costs: `betrag, summe, preis, gesamt, zahl, gebühr, anzahl, menge`,
  goesOn: `
    weiter, fortfahren, nächster schritt, fortsetzen
    (?:diese[ns]?|dies) (?!kandidat|person|bewerber)\\S+ (?:verwenden|nutzen|nehmen|wählen|benutzen)
    (?:an diese adresse|hierher) (?:liefern|senden|schicken), (?:hier|dorthin) liefern`,
  leads: '(?:weiter )?zur kasse(?: gehen)?, weiter zu[rm] (?:kasse|zahlung|bezahlung|versand|lieferung)',
  basket: `
    (?:ab |rein )?ins (?:körbchen|wägelchen)
    in den (?:warenkorb|einkaufswagen)(?: legen)?
    (?:warenkorb|einkaufswagen) (?:bearbeiten|ansehen|anzeigen|ändern|aktualisieren)
    (?:zum|zurück zum) (?:warenkorb|einkaufswagen), warenkorb, merken
    auf (?:die|den) (?:merkliste|merkzettel|wunschliste|wunschzettel), vormerken`,
  coupon: `
    (?:gutschein|gutscheincode|rabattcode|code|aktionscode|geschenkkarte) (?:einlösen|anwenden|eingeben|hinzufügen|prüfen)
    einlösen, gutschein, ^anwenden$, (?:gutschein|rabatt|aktions)(?:code|nummer)`,
  finds: `
    abholstation(?:en)?, abholung, alle filter, beliebteste, diese woche, eingrenzen, ergebnisse anzeigen, ermitteln
    filter, filtern, finden, frühere?, günstigste, heute$, in (?:meiner|der) nähe, letzte \\d+, morgen$, neueste
    nur \\S+, preis, preis(?: |:), relevanz, sortieren, sortierung, spätere?, suche, suchen, verfügbarkeit prüfen
    (?:bis|unter|über|ab)(?=[^\\p{L}]*\\d), ^alle$`,
  shows: `
    (?:neue )?(?:e-?mail|mail) (?:schreiben|verfassen), verfassen, neue (?:e-?mail|mail|nachricht)
    da weiter.? wo ich .*
    360.*, a[–-]z, abends, abends?, abfahrt.*, abfotografieren, abfragen, abhaken, abheften, ablauf.*, abspielen
    absteigend, agb, ähnliche[rsn]?, aktualisiere?, aktualisieren, aktuelle[rsn]?, alles abwählen, alles anhaken
    alles auswählen, alles in .*, alphabetisch
    als (?:pdf|csv|bild|liste|kachel\\S*|karte|tabelle|datei|entwurf|kopie)(?: \\S+)?, als entwurf speichern
    als gelesen markieren, ältere, älteste, andere[rsn]?, anders, angepinnte.*, angucken, anhalten$, anhängen
    anheften, anhören, ankreuzen, ankunft.*, anordnen, anpassen, anpinnen, anprobieren, anreihen, anschauen, ansehen
    anstehende.*, antwort prüfen, antworten, anzeigen, archivieren, auf (?:deutsch|englisch|französisch|türkisch)
    auf den zettel, auf der karte, auf die liste, auf die seite legen, auf karte, aufblättern, auffächern, auffalten
    auffrischen, aufklappen, aufspüren, aufsteigend, ausbessern, ausblenden, ausdrucken, ausfüllhilfe, ausgrauen
    ausklappen, ausleuchten, ausprobieren, ausrechnen, ausrichten, ausschneiden, aussortieren, ausverkauft\\S*, balkon
    barrierefrei\\S*, baumwolle, bearbeite, bearbeiten, begradigen, beifügen, beiseitelegen
    beispiel (?:einfügen|ansehen|laden), benachrichtigen, benachrichtigungen, benzin, berechnen, beste, bewertungen
    bilder, billig.*, billige.*, billiger, bio, blättern, blick, blick ins buch, blick\\S*, blocksatz, breiter
    brutto.*, buche, dachgeschoss, damen, danebenlegen, das könnte.*, datei anhängen, datum ändern, dazu passt
    dazulegen, dazupacken, demnächst.*, direktflug, direktflüge, doppelbett, doppelzimmer, drauflegen$, draufpacken
    drehen, drucken, druckvorschau, dunkel, dunkelmodus, dunkler, dunkler$, dunklere.*, duplizieren, durchblättern
    durchgehen, durchrechnen, durchsehen, durchstöbern, durchstreichen, durchsuchen, durchtauschen, eiche
    eigenschaften, ein (?:stück|bisschen) (?:zurück|vor|weiter), ein(?:e|en|s)? (?:mehr|weniger|weiter|zurück)
    einblenden, einfache fahrt, einfügen, eingrenzen, einklappen, einkleben, einmalig, einpacken, einrücken
    eins (?:mehr|weniger), einscannen, einschränken, einstellungen, einträge pro seite, einzelbett, einzelzimmer
    elektro\\S*, emoji, entdecke\\S*, entdecken, entfalten, entwurf speichern, erdgeschoss, erfahre\\S*, erforschen
    erinnerung.*, erklär\\S*, erkunden, erläutern, erneut (?:abspielen|anhören|ansehen), erste klasse, erste[rs]? .*
    erweitern, eselsbrücke, exklusive, exportieren, extras, fahrplan, fällige.*, familienzimmer, favorisieren, favorit
    fehlgeschlagene.*, feinjustieren, felder leeren, festlegen$, fett, filtere?, fixieren, format, frage stellen
    frühere.*, für später, gang, ganze[rs]? .*, gartenblick, gebraucht\\S*, gegenüberstellen, generalüberholt\\S*
    gerade angesehen, geraderücken, geschenkverpackung.*, gespeicherte.*, gestern, gestrige
    geteilte[rs]? (?:ansicht|bildschirm), glänzend, glutenfrei\\S*, größenberater, größentabelle, größer, größere.*
    gruppiere?, gruppieren, guck\\S*, gucken, günstige.*, günstiger, häkchen.*, halbe[rs]? .*, haustiere erlaubt, hell
    heller, heller$, hellere.*, heranzoomen, herausfiltern, herauszoomen, herren, herunterladen, hervorheben, herz
    heutige[rsn]?, hilfslinien, hin und zurück, hineinlegen, hinfahrt, hinflug, hinter den kulissen
    hinweis (?:zu|weg|schließen|ausblenden), hinzufügen, hochladen, hochrechnen, hohe[rs]? .*, homeoffice
    hör(?:en|e|probe)?(?! auf), hörprobe, hundefreundlich\\S*, ihre \\S+$, im kalender, importieren
    in (?:läden|filialen|geschäften|märkten) .*, in den (?:korb|wagen|einkaufskorb)(?: \\S+)?, in den korb
    in der karte, in die tasche, in die tüte, in die zwischenablage, in euro, informationen, inkl\\.?, inklusive
    ist das, jährlich, je (?:tag|nacht|stück|monat|person|woche), kalkulier\\S*, karte umdrehen, kartenansicht
    kennenlernen, kippen, kleiner, kleinere.*, kommende.*, konfigurieren, kontoauszug, kontoauszüge?, kontostand
    kopie speichern, kopieren, korrigiere\\S*, korrigieren, kunden kauften auch, kursiv
    kurz (?:rein|an|drüber|durch).*, kürzen, kürzer, kürzlich.*, label, laktosefrei\\S*, länger, langsamer
    langsamere.*, lauter, lauter.*, leder, leinen, leiser, leiser.*, lerne\\S* .*kennen, lesen, leseprobe
    lesezeichen setzen, lesezeichen.*, letzte[rsn]?, leute.*, lieferoptionen, lies, link kopieren, linksbündig, ^(?:links|rechts)$
    logarithmisch, lösungsweg, mal (?:schauen|sehen|gucken|reinschauen|reinhören), markieren, markierte, matt
    maximieren, meerblick, mehr, mehr dazu, mehr erfahren
    meine (?!unterschrift|stimme|zusage|antwort|kündigung|bewerbung)\\S+$, menü, merken, messen, mild, minimieren
    mischen, mithören, mitlesen, monatlich, morgens, morgige, musik (?:aus|an), nach oben, nach unten, nachbessern
    nachgucken, nachlesen, nachmittags?, nachrechnen, nachschauen, nachschlagen, nachsehen, nächste (?:seite|woche)
    nächste[rs]?, nächster (?:tag|monat), nachtmodus, nähere.*, netto.*, neu berechnen, neu laden, neu$
    neue (?:suche|angebote|artikel|zeile|spalte|seite|folie), neuere, neuwertig\\S*, nicht mehr (?:an)?zeigen
    nichtraucher, niedrige[rs]? .*, noch (?:ein|eine|einen|eins|mehr|weitere)\\S*(?: .*)?
    nochmal (?!dasselbe|das gleiche).*, nochmal (?:ansehen|hören|abspielen), nur (?:gucken|schauen|mal).*
    nur hinfahrt, nussbaum, offene (?:tickets|fragen|aufgaben|stellen|punkte).*, öffnungszeiten, ohne umsteigen, ordne
    ordnen, orten, passende[rsn]?, passt dazu, pause, pausieren, pdf, personalisieren, pinnen, preisalarm
    preisverlauf, querlesen, rasteransicht, rauszoomen, rechne\\S*, rechnen, rechtsbündig, rechtschreibprüfung
    rechtschreibung, reihen, rein in den (?:korb|wagen), reinblättern, reinhören, reinlegen, reinlesen, reinschauen
    reinschnuppern, reinzoomen, rückfahrt, rückflug, ruhig\\S*, rund um.*, rundgang starten, runterladen, samt
    scannen, scharf$, schätzen, schau\\S*, schauen, schlummern, schmaler, schnellansicht, schneller, schnellere.*
    schriftart, schriftgröße, scrollen, seide, sein(?:e)? \\S+$, seitenansicht, sieh (?:dir|nach|mal), simulieren
    sitzplan, so (?:setzt|funktioniert|geht|kommt|sieht|berechne|entsteht|wird|misst).*, so geht.*, sortiere?
    spalten?, später ansehen, speichern unter, spickzettel, spiegeln, standard, stapeln, stöbern, strecke umkehren
    streetview, stumm, stumm schalten, stummschalten, suche?, suchen, täglich, tagmodus, teilzeit, termine .*, teurer
    tipp geben, ton (?:aus|an|lauter|leiser), ton (?:weg|lauter|leiser), tonspur.*, top$, üben, überarbeiten
    überfliegen, überschlagen, übersetze?, übersetzen, überspringen, umbenennen, umblättern, umdrehen, umformulieren
    umgucken, umkehren, umrechnen, umschalten, umschauen, umsehen, umsortieren, ungelesen\\S*, unkenntlich machen
    unsere \\S+$, unterstreichen, vegan\\S*, vegetarisch\\S*, verberg\\S*, verbessern, verdecken, vereinfachen
    verfeinern, verfolgen, vergleiche?, vergleichen, vergrößern, verkäufer fragen, verkleinern, verorten, verschieben
    verstecke?n?, verstecken, verwandte, vollbild, vollzeit, von vorne, vor ort, vorblättern, vorherige[rs]?
    vorige[rs]?, vorlesen, vormerken, vormittags?, vorsagen, vorspulen, wählen sie, wegklappen
    weiter (?:lesen|schauen|stöbern|hören|suchen|unten|oben), weiter unten, weiterblättern, weitere[rsn]?, weiterhören
    weiterlesen, weitermachen mit lesen, weiterschauen, weitersehen, weiterspielen, weiterstöbern, welche[rsn]?
    wenden, weniger, werktags, weshalb, wiedergabe, wiederholen, wieso, wo ist, wöchentlich, wolle, wörterbuch, z[–-]a
    zählen, zeig(?:en|e|t)?(?!['’]?s ), zeige, zeigen, zellen (?:teilen|verbinden|trennen), zentriert, zitieren
    zu (?:zeile|seite|kapitel|abschnitt|spalte) .*, zu den \\S+, zu fuß, zu[rm] (?:besten|schönsten|spannendsten).*
    zufall, zufällig, zuklappen, zuletzt.*
    zum (?:inhalt|profil|produkt|artikel|archiv|vergleich|rechner|video|kalender|fahrplan|shop)
    zum (?:merkzettel|inhalt|anfang|ende|thema|verlauf|stundenplan|katalog|bild|angebot)
    zum (?:neuesten|ältesten|ersten|letzten|nächsten|vorigen)(?: \\S+)?$, zum anfang, zum nachlesen
    zur (?:übersicht|liste|karte|galerie|startseite|suche|auswahl|beschreibung|vorschau|anleitung|hilfe)
    zurückblättern, zurücklegen, zurückspulen, zurückstellen, zusammenfalten, zusammenklappen, zuschneiden
    zweite klasse, zwischenspeichern, zzgl\\.?, (?:\\S+ )?(?:erhöhen|verringern|reduzieren|senken)
    (?:ab|bis|über|unter) \\d.*, (?:auflösung|lösung|antwort) (?:verraten|zeigen|aufdecken)
    (?:direkt|gleich|sofort) zu[rm]? \\S+, (?:dunkles|helles) design, (?:durch)?mischen
    (?:etappe|teil|schritt|seite|stufe|abschnitt|kapitel|level) \\d+(?: von \\d+)?
    (?:felder|formular|eingaben?|auswahl|häkchen|suche|kästchen|datum) (?:leeren|zurücksetzen|löschen|entfernen|aufheben)
    (?:halb|doppelt) so .*, (?:langsamer|schneller|lauter|leiser) .*, (?:neu|mehr|weitere) laden
    (?:notiz|foto|bild|datei|adresse|person|reisende[nr]?|artikel|zeile|empfänger|anhang|produkt|gepäck|nachricht)s? hinzufügen
    .* (?:9|10|11|12|[1-8])[a-e]$, .* als (?:wörter|wort|text|zahl|liste|tabelle|bild)$
    .* im (?:vergleich|zeitverlauf|überblick|detail|verlauf)$
    .* nach (?:kategorie|thema|datum|preis|größe|name|monat|jahr|woche|tag|art|typ|farbe|marke|land|region|entfernung|fach)$
    .* vom (?:vorjahr|vormonat|letzten).*, .* zurück$(?<!geld zurück|ware zurück|artikel zurück)
    .*(?:fahrzeit|reisezeit).*, .*auszug .*, \\d+ (?:erwachsener?|personen|kinder|gäste)
    ^(?:mit|ohne)(?! (?:mir|mich|dir|dich|uns|euch|vergnügen|gern|freude|gruß|grüßen|liebe|dank|bitte|weiteres))
    ^brauche ich, ^gibt es, ^habe ich, ^kann ich
    ^mit (?:bus|bahn|auto|fahrrad|rad|zug|der bahn|dem (?:bus|auto|rad|zug))
    ^nach(?! (?:hause|vorn|hinten|oben|draußen)), ^nur(?! zu), ^pro, ^seit, ^so (?!machen|geht).*, ^vor(?! allem)
    ^wann, ^warum, ^was, ^wer, ^wer .*, ^wie(?! immer), ^wo, benachrichtig\\S* .*(?:wenn|sobald|bei|über) .*
    (?:benachrichtigen|informieren).? (?:wenn|sobald|bei).*, blick ins .*, mehr laden, hin- und rück\\S+
    nochmal (?:spielen|versuchen|üben|abspielen)
    (?:spiel|video|musik|wiedergabe|timer|aufnahme) (?:pausieren|fortsetzen|anhalten), zufallswiedergabe
    zu[rm]? (?:playlist|kalender|vergleich|favoriten|liste|wunschliste|merkliste|merkzettel|sammlung) hinzufügen
    (?:passagier|person|gast|kind|zimmer|adresse|anschrift|lieferadresse|zwischenstopp)e?s? hinzufügen
    spieler stumm schalten, benachrichtigen.? wenn verfügbar, beschreibung, über (?:das|den|die|uns|mich|unser\\S*) .*
    (?:cc|bcc) hinzufügen, (?:timer|rundgang|lektion|video|wiedergabe|diashow|tutorial|quiz|demo) starten
    (?:neues|neue|neuer) (?:spiel|suche|notiz|dokument|ordner|fenster|tab)
    (?:stelle|suche|rezept|artikel|anzeige|angebot|job|inserat|objekt|video|route|ort|verbindung) (?:merken|speichern)
    auf (?:der )?karte zeichnen, versandkostenfrei, suchverlauf leeren
    alle \\S+(?:marken|kategorien|artikel|themen|angebote|folgen|ergebnisse|termine)
    (?:plz|postleitzahl|ort|adresse|datum|suchbegriff) eingeben, zuletzt .*, (?:bilder|seite|karte|kommentare) laden
    heute geöffnet.*, (?:maut|fähren|autobahnen) vermeiden, (?:spalte|zeile)n? summieren, zutat ersetzen.*`,
  deeds: `
    ab, beend\\S*, bestell\\S*, bring\\S*, buch\\S*, fahr\\S*, gib, her mit, hol\\S*, kauf\\S*, lad, lade, lass\\S*
    los, lösch\\S*, mach\\S*, melde\\S*, nimm, raus, rein, reservier\\S*, ruf\\S*, schalt\\S*, schick\\S*, schließ\\S*
    sende\\S*, setz\\S*, sperr\\S*, start\\S*, stell\\S*, stopp\\S*, teil\\S*, trag\\S*, weg mit`,
  looks: `
    ähnliche, zeig\\S*, ansehen, anschauen, anzeigen, anhören, ausblenden, finden, lesen, sortieren, suchen, übersetzen
    umrechnen, verbergen, vergleich\\S*, vorlesen, wie, was, wo, wann, warum, abspielen, anpassen, auflisten
    ausdrucken, ausrechnen, berechnen, durchsuchen, drucken, einblenden, einfügen, einklappen, aufklappen
    entdecke\\S*, erklär\\S*, erkunde\\S*, exportieren, filtern, herunterladen, kopieren, nachschlagen, prüfen
    scannen, vergrößern, verkleinern, verfolgen, zoomen, status prüfen, benachrichtigen.? wenn, überspringen, springen
    zählen, gruppieren, ausrichten, zurückspulen, über (?:das|den|die|uns|mich)`,
  besides: `
    dollar, euro, franken, parkplatz, wohnung(?:en)?
    aufzug, balkon, frühstück, gluten, laktose, nüsse, pool, terrasse, wlan, zucker
    war, ananas, funghi, käse, oliven, pilze, salami, tomaten, zwiebeln, neue[nrsm]?, weitere[nrsm]?, andere[nrsm]?
    \\p{L}\\p{L}\\p{L}+(?:ierte|erte|ische|liche|elle|ale|ive|bare)[nrsm]?, virtuell`,
  trusted: `zahlungs(?:methoden?|arten?|mittel|empfänger), empfänger(?:in)?, begünstigten?, bank(?:kont(?:o|en)|verbindung(?:en)?), (?:standard|kredit|bank)karten?, weiterleitungsadressen?`,
  handles: `
    ändern, aufmachen, aussuchen, auswählen, benutzen, nutzen, öffnen, tauschen, umstellen, verwenden
    wählen, wechseln`,
  views: `
    übersetzung, dokumentation, navigation, illustration, animation, präsentation, konfiguration, kompatibilität
    abfahrt, abfuhr, abhängigkeit, ablesung, abonnent, abzeichen, adresse, akkord, akkustand, akt, aktie, aktivität
    album, allergen, allergie, alternative, alternativen, am stück, amt, änderung, änderungen, anfahrt, anforderung
    angebot, anhang, anhänge, ankunft, anleihe, anleitung, anordnung, anschluss, anschlüsse, ansicht, apotheke, archiv
    artikel, arzt, ärzte, auf einen blick, aufnahme, aufsatz, aufschlüsselung, aufstellung, aufteilung, aufzug
    ausblick, ausgabe, ausgaben, aushang, auslastung, ausschlüsse, aussicht, aussichtspunkt, ausstattung, auswertung
    auszug, automatik, autor, bad, bahnhof, barrierefreiheit, baustelle, bedingung, befehl, befehle, befund
    begünstigte, behörde, beilage, beinfreiheit, beipackzettel, beispiel, beitrag, beiträge, beleg, belegung
    benachrichtigung, benziner, bereich, bericht, beschreibung, besetzung, bestand, bestellungen, bett, beute
    bewertung, bild, blog, blutdruck, blutwert, breite, brett, brief, broschüre, brutto, buchse, buchungen, bus, café
    celsius, chance, chancen, chart, chronik, clip, code, dämmung, darstellung, datei, daten, datenbank, datenblatt
    datenblätter, datenschutz, dauer, deck, deckung, definition, depot, design, detail, diagnose, diagramm, diesel
    diskografie, dividende, dokument, dosierung, dosis, e-?mail-?adresse, ebene, effekt, eigenschaft, einnahmen
    einstellung, einteilung, einzelheit, empfänger, empfehlung, energieausweis, entfernung, entstehung, entwurf
    entwürfe, erfahrung, ergebnis, erklärung, erläuterung, eröffnung, ersparnis, erwachsene, etage, exposé, fadenkreuz
    fahrer, fakten, faq, farbe, farbton, fazit, fehler, fehlzeiten, fenster, ferien, figur, figuren, filiale, film
    filmografie, filter, flug, flughafen, folge, fonds, formel, formeln, formelsammlung, formular, formulare
    fortschritt, foto, freund, frist, fristen, führer, führung, futter, fuß, galerie, garantie, garten, gast, gäste
    gebühr, gebührenordnung, gehalt, gehälter, gehaltsspanne, genre, gepäck, geschwindigkeit, gesetz, getränke
    gewicht, gezeiten, gipfel, gitter, gitternetz, gleis, gliederung, glossar, grafik, größe, grundbuch, grundriss
    gutschriften, haltestelle, händler, handlung, hauptgericht, hausaufgabe, haushalt, haushaltsbuch, hausordnung
    heizung, held, hilfe, hintergrund, hintergrundwissen, hinweis, historie, höhe, horoskop, hotel, hybrid, iban
    impfpass, impfung, impressum, indikator, information, infos?, inhalt, inhaltsangabe, insel, interessen, inventar
    jahr, job, kabine, kader, kalender, kalorien.*, kapazität, kapitel, karikatur, karriere, karte, katalog, kategorie
    keller, kennzahl, kerze, kilometer, kilometerstand, kind, kinder, kirche, klasse, klassenbuch, klausurtermin
    kleingedruckt, kombination, kommentar, konditionen, konsole, kontakte, kontingent, konto, kontobewegung, kontrast
    kosten, krankenkasse, kreuzworträtsel, küche, kultur, kundenstimme, künstler, kurier, kurs, kurse, kurve
    kurzfassung, laborwert, lackierung, ladesäule, ladevolumen, land, länge, last, lautstärke, lautstärkepegel, layout
    lebenslauf, lebenslaufvorlage, legende, lehrbuch, leistung, leistungen, leitfaden, lektion, level, lieferant
    lieferumfang, lieferung, liga, likes, linie, liste, lizenz, lösung, lösungen, lösungsschlüssel, mannschaft, markt
    märkte, material, maut, maß, meile, meinung, menge, merkblatt, merkmal, messung, messwert, milch, mitglied
    mitteilung, mittelwert, mitwirkende, modell, modus, monat, mondphase, monster, motor, museen, museum, muster
    nachbarschaft, nachricht, nachspeise, nachweis, nähe, nährwert, name, namen, nebeneinander, nebenwirkung, netto
    netzwerk, neuheit, neuigkeit, note, noten, notiz, notizen, nummer, nummern, option, orderbuch, ordner, päckchen
    packung, paket, palette, panorama, park, partner, passform, patchnotes, pegelstand, pension, perspektive, pflege
    plan, platz, plätze, pokal, police, portion, posteingang, praxen, praxis, preis, presse, probe, produkt, profil
    prospekt, protokoll, provenienz, prüfung, prüfungen, puls, punktestand, punze, qualität, quelle, quellen, quittung
    quote, quoten, rabatt, rad, radar, radiergummi, rahmen, rand, ränder, rasse, raster, rate, raten, ratgeber, raum
    raumvolumen, rechenweg, rechner, rechnung, rechtlich, rechtsgrundlage, referent, refrain, regel, regeln, region
    regisseur, register, reifen, reihe, reise, reisen, reisende, rekord, restaurant, rezension, rezept, route, rubrik
    rückblick, rückgabe, rückschau, runde, rundgang, rüstung, saison, saldo, satellit, satzung, schaltgetriebe
    schatten, schauspieler, scheckheft, schiedsrichter, schlaf, schleife, schloss, schnitt, schnittstelle, schrank
    schrift, schritt zurück, schritte, schulen, see, sehenswürdigkeit, seite, selbstbehalt, selbstbeteiligung
    sendung(?:en)?, sensor, serie, server, sitz, sitzer, skizze, skript, sohle, sonne, sonnenaufgang, sonnenstand
    sorte, soße, spalte, speicher, spiegel, spielstand, sprache, sprit, stadion, stadt, staffel, stammbaum, standort
    statistik, stellenanzeige, steuersatz, steuerung, sticker, stimmen, stimmung, stockwerk, stoff, strände
    straßenbahn, strich, strophe, stückzahl, symbol, symptom, synonym, szene, tab, tabelle, tafel, tag, tarif
    tastenkürzel, team, teilnehmer, temperatur, tempo, terminal, termine, test, testlauf, tests, text, textur, thema
    themen, therapie, tiefe, tipp, ton$, tonspur, torschütze, trailer, trainer, trank, treffer, trend, u-bahn
    über uns, überblick, übersicht, übung, umgebung, umkreis, umsatz, umsätze, unterlagen, unterricht, unterschied
    unterschiede, untertitel, urlaubstage, variable, variante, veranstaltung, verbindung, verbrauch, verfügbarkeit
    vergleich, vergleichswert, verkäufer, verkehr, verlauf, verletzungen, verpflegung, versand, versicherungsschutz
    version, verzeichnis, video, vitrine, vokabel, vokabeln, von vorn, vor- und nachteile, voraussetzung, vorbereitung
    vorher-?nachher, vorhersage, vorschau, vorspeise, vorteile, waffe, wahlkreis, währung, wanderweg, warnung
    wasserstand, wattzahl, weg dorthin, weiter$, werte, wetter, wetterlage, wind, winkel, woche, wochenende, wort
    wörter, zahlen, zählerstand, zauber, zeichenwerkzeug, zeichnung, zeile, zeit, zelle, zertifikat, zeugnis
    ziehungen, zimmer, zins, zinsen, zinssatz, zoom, zubehör, zuerst, zug$, züge, zusammenfassung, zusammensetzung
    zustand, zusteller, zutat, zweig, zwischenstopp, (?:symptom|daten|speed|geschwindigkeits)-?check
    (?<!an|nach|rück)frage, (?<!feier)abend, -?typ, datum, suche, stellenbeschreibung, tour, status, marken?
    bedeutung, konjugation, geschichte, lage, einheit, gebiet, bestellwert, ticker, spielregel
    equalizer, timer, sitemap
    kritiken, (?<!\\S)gebühren und \\S+, darsteller, formatierung, fahrzeughistorie, faktencheck, künstlerbiografie
    biografie, filialfinder, finder, sitzplatzauswahl, kritik`,
  closes: `
    bloß nicht, (?:ups.? )?(?:falscher knopf|verklickt)
    alles klar, alles so lassen, anders überlegt, ausblenden, auswahl aufheben, dabei bleiben, dableiben, doch bleiben
    doch nicht, ein anderes mal, ein andermal, einkauf fortsetzen, erinnere mich später, fenster zu, frag mich.*
    hier bleiben, hierbleiben, ich (?:schaue|gucke) nur.*, ich behalte.*, ich bleibe.*
    ich habe es mir anders überlegt, ich überleg.*, kein interesse, lass mal, lass(?:en)? (?:mal|wir|es).*
    lieber nicht, möchte ich nicht, nein, nein danke
    nicht (?:heute|mehr zeigen|interessiert|nötig|mein|löschen|kündigen|absenden).*, nicht jetzt
    nicht mein (?:stil|ding|geschmack), nichts für mich, nochmal zurück, nur gucken, okay.? verstanden, rückgängig
    so belassen, so lassen, später, startseite, überspringen, verstanden, vielleicht später, weiter einkaufen
    weiter shoppen, weitersuchen, wieder zurück, will ich nicht, zurück zu[rm]? .*, zurückkehren
    (?:fenster|menü|suche|dialog|vorschau) schließen
    (?:konto|abo|vertrag|tarif|bestellung|buchung|termin|einstellungen?|änderungen|entwurf|mitgliedschaft|version|police) behalten
    (?:popover|hinweis|tab|seitenleiste|filter|bild|karte|details|meldung) schließen, ^abbrechen$, ^schließen$
    ^zurück(?! an ), nein.? (?:danke|vielen dank).*, jetzt nicht, gerade nicht, heute nicht
    (?:fenster|menü|suche|dialog|vorschau|tabs?|leiste|seitenleiste|karte|galerie|bild|video|player|filter|details|liste|kalender|meldung|hinweis|hilfe|tipp|werbung|info|legende|warenkorb|ansicht|editor) (?:schließen|zumachen)`,
};
