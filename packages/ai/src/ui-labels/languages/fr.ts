/*
 * Defines the French table of label wording: regular-expression fragments sorted into fields by
 * what the wording announces, such as paying, ordering, sending, deleting or just showing
 * something. The small constants come first because the exported object interpolates them while it
 * is being built. ACTS, CHANGES, ALONE and NOT end up together in the one compiled expression,
 * acts, while HOW and MONEY are spliced into the pays list. The remaining wording stays as
 * uncompiled strings, so a mistake in it does not show when this module loads, whereas a malformed
 * acts pattern throws at once.
 */
import { either } from '../words.ts';
import type { Language } from './words.ts';

/**
 * Verbs that may open a label and still have other words after them: acts anchors this alternation
 * at the start, so "Installer maintenant" matches. The lookahead placed behind it refuses a
 * further letter, digit, apostrophe or hyphen, which keeps "activera" from counting as "activer".
 * It also refuses three full stops that close the label right after the entry, so "Installer..."
 * fails. The entry for déployer has a lookahead of its own because the verb also means unfolding:
 * "Déployer le menu" is refused, "Déployer la version 2" is accepted. Here accepter, refuser and
 * arrêter need one of the listed objects; their bare forms belong to ALONE.
 */
const ACTS = either(`
  déployer(?! (?:(?:le|la|les) )?(?:menu|liste|tout|toutes|options|panneau)), mettre en (?:production|ligne), activer, terminer, restaurer, rétablir, redémarrer, éteindre, détruire, exécuter, lancer
  postuler, candidater, demander (?:un|une|le|la|l['’]).+, faire une demande, [sm]['’]inscrire, créer (?:un |mon )?compte, prendre rendez-vous, installer, mettre à jour maintenant
  voter pour, signaler, suspendre, exclure, bannir, rejoindre, accorder, (?:accepter|refuser) (?:l['’]|la |le |cette )?(?:invitation|offre|demande|conditions|proposition), appeler
  arrêter (?:l['’]|le |la )?(?:instance|processus|serveur|service), quitter (?:le |la )?(?:groupe|équipe|réunion)`);
/**
 * Verbs that acts also accepts as the second half of a pair. The optional lead-in takes 1 to 20
 * characters without a comma or ampersand, then ",", " &" or " et", then a space. "Vérifier et
 * signer" matches because "Vérifier" is 8 characters long; "Vérifier les informations et signer"
 * does not, since 25 characters precede " et". A following letter or digit is refused, so
 * "signera" fails, as are three closing full stops directly after the verb. The NOT words are not
 * consulted for this list, so an exception for one of these verbs has to be written into its own
 * entry.
 */
const CHANGES = either(`
  remplacer, écraser, approuver, fusionner, partager, inviter, révoquer, signer, transférer, [sm]['’]abonner, bloquer`);
/**
 * Words that count in acts only when they are the entire label, because that branch is anchored at
 * both ends. With an object they often mean something milder: "Suivre" matches, but "Suivre mon
 * colis" does not, and the shows list covers that phrase instead. Some longer forms come back
 * through ACTS, which has "voter pour" and "accepter l'invitation", so a verb moved from here to
 * there would start matching with arbitrary words after it. The match is exact apart from letter
 * case: "Accepter." with its full stop fails, as would a label with a space left at either end.
 */
const ALONE = either("voter, suivre, ne plus suivre, j['’]aime, demander, arrêter, accepter, refuser, rejoindre");
/**
 * Objects that cancel an ACTS match, since starting or restoring one of these is a matter of
 * display or navigation. The lookahead searches the text after the matched entry for a space, one
 * of these words, and then no further letter or digit. "Activer les notifications" is therefore
 * refused, while "Activer mon compte" still matches. Because whole words are compared, "Activer le
 * modem" is not refused on account of "mode", and a plural needs its own entry. "Terminer ma
 * commande" is cancelled here too, yet the orders list still recognises it through its own
 * terminer and commande pattern.
 */
const NOT = either(`recherche, historique, fenêtre, ma commande, mode, notifications, sous-titres`);
/**
 * Zero-width guard that stands directly before "paiement" in the pays list, so that a noun phrase
 * about payments is not read as paying. It tests the text ending exactly where "paiement" begins,
 * which is why the last group has to include the trailing space. In "moyens de paiement" the text
 * before ends in "moyens de ", so the entry fails there; in "paiement par carte" nothing precedes
 * and it passes. One of de, des or du must sit right before the word, so "date de votre paiement"
 * is not held back. The alternatives vary in length, which JavaScript lookbehind permits.
 */
const HOW = '(?<!(?:moyens?|modes?|historique|date|état|statut) (?:de |des |du ))';
/**
 * Sending money, used as one entry of the pays list. The object is part of the pattern because the
 * verb alone is too broad: "transférer des fonds" matches, "transférer un fichier" does not. A
 * bare "transférer" is instead picked up by CHANGES, so a money transfer fits both pays and acts.
 * The spelling without an accent and both the straight and the curly apostrophe are accepted. Both
 * sets of alternatives are grouped, which keeps each "|" from splitting the surrounding list once
 * the text is interpolated. A sum in place of the object, as in "virer 50 euros", does not match
 * this entry.
 */
const MONEY = "(?:transf[ée]rer|virer) (?:de l['’]argent|des fonds)";

/**
 * Within the lists, commas and line breaks both part the entries, and "^" or "$" inside an entry
 * ties it to the start or end. Backslashes are doubled because a template literal would turn "\p"
 * into a plain "p". In acts the three branches each carry their own "^", since "|" binds loosest,
 * and the u flag is required for \p{L}. The fields are not exclusive: "Fusionner les cellules"
 * fits acts as well as names and shows, and nothing in this object ranks them. A new entry should
 * therefore be checked against the other fields, not just its own.
 */
export const FRENCH: Language = {
  code: 'fr',
  common: `
    le, les, des, et, est, une, du, au, aux, pour, dans, vous, votre, vos, sur, avec, ce, cette, par, à, il, elle
    reste, nous, ne, pas, qui, ou, mon, ma, mes, jours?, mois, heures?, plus, l, d, \\p{L}*ç\\p{L}*
    \\p{L}+(?:eaux|eux|euse), prix, commande, panier, recherche, livraison, compte, paramètres, voir, gratuit, taille
    couleur, rue, dès, avis, être, sont, cet, jusqu, tous, toutes, leur, se, très, sans`,
  nounsFirst: true,
  of: "(?:(?:de|du|des|de la) |de l['’]|d['’])\\S+(?: \\S+)?",
  endings: '[sx]?',
  small: `
    à, autres?, aux?, ce, ces, cet, cette, d['’], d['’]abord, de, derni(?:er|ère)s?, des, du, en, en savoir, et, ici
    juste, l['’], la, le, les, m['’], ma, me, mes, mon, nos, notre, nouveaux?, nouvelles?, simplement, sur, ta, tes
    ton, tous, tout, toute, toutes, un, une, vos, votre`,
  names: `
    ^(?:lancer|démarrer|lire) (?:le )?diaporama$, ^version (?:imprimable|à imprimer)$, ^(?:chanson|piste|photo|épisode|titre|chapitre) (?:suivante?|précédente?)$, ^trier de a à z$, ^exporter (?:\\S+ )?(?:en|au format) (?:csv|pdf|excel)$
    ^(?:activer|désactiver|couper|remettre|afficher|masquer) (?:le |la |les |l['’])?(?:son|sous-titres|mode sombre|mode nuit|plein écran|lecture automatique)$
    ^(?:tourner|retourner|pivoter) (?:le |l['’])(?:plateau|échiquier|damier)$, ^(?:modifier|changer|affiner|éditer) (?:la |ma |votre )?recherche$, ^(?:envie de|je veux) (?:voir|lire)$
    ^(?:enregistrer|sauvegarder|garder|mettre) (?:dans|en) (?:les |mes )?favoris$, ^(?:agrandir|réduire|grossir) (?:le |la )?(?:texte|police)$, ^(?:\\d ?(?:er|e|ème)|premier|deuxième|troisième|quatrième) (?:trimestre|semestre|quadrimestre)$
    envoyer (?:à|a) l['’]arri[èe]re(?:-plan)?, envoyer vers l['’]arri[èe]re
    (?:réinitialiser|effacer|supprimer) (?:tous )?les filtres, (?:retirer|supprimer|enlever) (?:.+ )?du panier
    (?:retirer|supprimer) le (?:code|coupon), rechercher et remplacer, ^remplacer par, ^fusionner (?:les )?cellules
    ^écrire une réponse, (?:mode|moyen|méthode)s? de paiement, (?:retirer|enlever|supprimer) (?:le|les|ce) filtres?
    (?:vider|effacer|réinitialiser|annuler) (?:les? |la |l['’]|tous les )?(?:champs?|formulaire|cases|recherche|saisie|dates|filtres?)
    (?:effacer|réinitialiser|enlever|retirer) (?:mes |les |tous les )?filtres?
    (?:retirer|enlever|supprimer) de la (?:liste|sélection|comparaison)
    réinitialiser (?:le |la |l['’])?(?:zoom|vue|affichage|mise en page|carte|tri|colonnes)
    annuler (?:la )?(?:frappe|saisie|modification), (?:lancer|démarrer) le (?:minuteur|chronomètre), commande minimum
    minimum de commande, copier le lien.*`,
  pays: `
    payez, ^je paie, ^je paye, ^je règle, ^je donne, donnez
    payer, régler, ${HOW}paiement, virement, ${MONEY}, faire un don, enchérir, placer (?:une |mon )?enchère
    recharger (?:(?:mon|ma|le|la|un|une|votre) )?(?:compte|carte|forfait|crédit|solde|mobile|téléphone)
    (?:virer|envoyer|donner|débloquer|retirer|verser|prêter|sortir) (?:(?:l['’]|de l['’]|mon |des |les ))(?:argent|fonds)`,
  orders: `
    achetez, commandez, ^j['’]achète, ^je commande, ^je réserve, réservez maintenant, acheter, commander
    passer (?:la |ma |votre )?commande, réserver maintenant
    (?:je )?(?:valider?|confirmer?|finaliser?|terminer?|envoyer?) (?:(?:la|ma|votre|mon|le|cette|notre) )?(?:commande|achat|réservation|panier)`,
  deals:
    '^réserver, ^louer, ^renouveler, ^vendre, ^parier, ^rembourser, ^souscrire, (?:essayer|essai) gratuit(?:ement)?',
  stakes: 'recharger, choisir, sélectionner, tourner',
  sends: `
    envoyez, publiez, validez, confirmez, ^j['’]envoie, ^je publie, ^je (?:valide|confirme), envoyer, soumettre
    publier, valider, confirmer, ^rendre (?:le |mon |la |ma )?(?:devoir|copie|travail), ^poster
    ^(?:laisser|ajouter|écrire) un (?:commentaire|avis), ^remettre (?:le |mon |la |ma )?(?:devoir|copie|travail)
    ^utiliser (?:mes |des |\\d+ )*points`,
  deletes: `
    supprimez, effacez, tout (?:supprimer|écraser|effacer), annulez, désinscri(?:re|ption), enlever, ôter
    rejeter les modifications, supprimer, effacer, corbeille, vider, se déconnecter, déconnexion, désinstaller
    réinitialiser, ne pas enregistrer, ^jeter, ignorer les modifications, se désabonner, me désabonner, résilier
    désactiver, retirer, abandonner, formater (?:le |la )?(?:disque|carte|clé|volume)
    annuler (?:(?:la|ma|mon|le|l['’]|cette|votre) ?)?(?:commande|abonnement|réservation|rendez-vous|inscription|voyage|vol|virement|paiement)
    (?:quitter|vider|effacer) (?:le |la |cette? |l['’])?(?:chat|conversation|discussion|groupe|salon|historique)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| et) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    clés? privées?, phrase (?:secrète|de récupération), (?:changer|modifier|réinitialiser)(?: le| votre| mon)? mot de passe, double authentification
    validation en deux étapes, authentification à deux facteurs, paramètres de sécurité
    clé (?:de sécurité|d['’]accès), codes? de (?:récupération|secours), mot de passe d['’]application
    jeton d['’]accès, autoriser, accorder l['’]accès, (?:supprimer|fermer|clôturer)(?: le| mon| votre)? compte`,
  yes: 'oui',
  saves: `enregistrer, sauvegarder, enregistrer les modifications`,
  clears: `tout effacer, effacer, réinitialiser`,
  sums: `total, sous-total, total ttc, à payer, à régler, net à payer, montant total, montant dû`,
  costs: `montant, prix, payer, régler, quantité, frais`,
  goesOn: `
    continuer, suivant, poursuivre, étape suivante
    (?:utiliser|choisir|sélectionner) (?:cette?|ce) (?!candidat|personne)\\S+(?: \\S+)?
    livrer (?:ici|à cette adresse)`,
  leads: '(?:aller|passer|continuer) (?:à|vers|au) (?:(?:la|le) )?(?:caisse|paiement|livraison)',
  basket: `
    (?:(?:mon|votre) )?panier, ajouter au panier
    (?:modifier|voir|retour au|revenir au|retourner au|mettre à jour le) (?:(?:le|mon|votre) )?panier
    ajouter (?:à|aux) (?:(?:ma|la|mes) )?(?:liste|favoris|envies), mettre de côté`,
  coupon: `
    (?:appliquer|ajouter|utiliser|saisir|entrer) (?:(?:un|le|mon) )?(?:code|bon|coupon|chèque cadeau|carte cadeau).*
    ^appliquer$, code promo, code (?:promo|avantage|de réduction), bon d['’]achat`,
  finds: `
    affiner, aujourd['’]hui, cette semaine, chercher, demain$, derniers? \\d+, filtrer, filtres?, me localiser
    moins chers?, plus récents?, plus t[ôo]t, plus tard, près de (?:moi|chez), prix croissant, prix décroissant
    recherche, rechercher, suivants?, tous$, tout effacer, toutes$, trier, trouver, vérifier la disponibilité
    vols directs, (?:moins de|jusqu['’]à|plus de|entre)(?=[^\\p{L}]*\\d)
    (?:points?|retrait) (?:relais|en magasin|de retrait), \\d+ derniers, \\S+ uniquement`,
  shows: `
    (?:écrire|rédiger) un (?:e-?mail|mail|courriel), rédiger, nouveau (?:message|mail|courriel)
    dessiner (?:mon|un|une|ma) (?:coin|zone|secteur|quartier)
    à (?:pied|vélo), à (?:proximité|côté|emporter|la semaine|la une), à suivre, à venir, à voir aussi, a[–-]z
    accessible\\S*, actualis\\S*, affich\\S*, affin\\S*, agrandi\\S*, ai-je
    ajoute(?:r|z) (?:un|une|des|du|encore)(?! (?:admin|membre|bénéficiaire|carte|utilisateur|ami)).*
    ajouter (?:(?:à|au|aux|un|une|du|des|la|ma|ce|cet|cette|l['’]|à la|à ma) ?)*(?:comparat\\S+|comparaison|sac|favoris|sélection|liste|calendrier|agenda|ligne|colonne|bagage|étape|option|rappel|tag|playlist|file|diapo|image|photo|texte)
    ajouter (?:(?:un|une|des|autre) )*(?:photos?|images?|fichiers?|notes?|adresse|personne|voyageur|ligne|pièce jointe|message|destinataire|produit)
    ajust\\S*, aléatoire, aligner, aller à la (?:ligne|page|section).*, aller simple, aller$, aller-retour
    alphabétique, anciennes?, anciens? .*, animaux (?:acceptés|admis), annuel, antisèche, apprendre.*, après, archiver
    arrêts? .*, assombr\\S*, au (?:calendrier|hasard|mois|complet), au (?:meilleur|début|prochain|dernier).*
    au format.*, au panier, augmenter, autour.*, autres?, avant, balcon, barrer, basculer, bientôt.*, bio
    brillant\\S?, c['’]est quoi.*, ça (?:veut dire|sert à|comprend).*, cach\\S*, calcul\\S*, calme, ce qu['’].*
    centrer, chambre (?:simple|double|familiale), charger, chêne, cherch\\S*, chiffr(?:er|age).*, citer, clair
    class(?:er|ez|é)\\S* par.*, classer, coch\\S*, coll(?:er|ez)$, coller.*, combien.*, comment.*, compar\\S*, compter
    configurer, consulter
    continuer (?:à |ma |mes |la |de |l['’])?(?:lire|regarder|chercher|visite|lecture|recherche|jouer|explorer|édition|modif\\S*|achats)
    convertir, copi(?:er|ez|e)(?! tout), copier(?! (?:tout|\\S+ équipe)), correcteur, corrig\\S*, côte à côte, coton
    coup d['’]œil, coup de c(?:œ|oe)ur, couper$, créer un rappel, créneaux.*, croissant, cuir, d['’]autres
    d['’]occasion, d['’]où .*, dans le même genre, dans le panier, davantage, de nouveau, décoch\\S*, découvert\\S*
    découvr\\S*, décroissant, demi.*, déplacer, déplier, depuis, derni(?:er|ère)s?, dernier.*, dérouler, dès
    descendre.*, développer, dévoil\\S*, dézoomer, dictionnaire, diminuer, dissimul\\S*, doux, du jour, dupliquer
    échanger (?:départ|les villes), éclairc\\S*, écout\\S*, écran (?:partagé|scindé), éditer, élargir, éloigner
    emballage cadeau, emoji, en (?:bus|train|voiture|vélo|avion|boucle|accéléré|ralenti)(?: .*)?
    en (?:détail|savoir|images?|vidéo|liste|grille|grand|plein|euros), en (?:français|anglais|allemand|clair)
    en (?:langage|mots|termes) .*, en (?:voir|lire) (?:plus|davantage), en apprendre.*, en bas, en haut
    encore (?:un|une)\\S* (?:ligne|photo|page|passager|personne|voyageur).*, encore plus, enfant
    enregistrer (?:le |comme |en )?brouillon, enregistrer (?:une copie|en pdf|sous|l['’]image|le pdf|sur), enrouler
    entendre, entrer dans les coulisses, épicé\\S*, épingl\\S*, épinglés?.*
    essayer (?:une autre|un autre|la taille|virtuellement), est-ce.*, estim\\S*, étaler, étendre
    exclure (?:les|le|la).*, exemple.*, explication\\S*, expliqu\\S*, explor\\S*, exporter
    faire (?:tourner|pivoter|défiler|un zoom|glisser), favoris, femme, feuillet\\S*, figer.*, filtr\\S*, flân\\S*
    flout\\S*, fractionner.*, frais (?:inclus|compris).*, fusionner (?:les )?cellules
    garder (?:une copie|sous le coude|pour plus tard), gliss\\S* dans (?:le|mon) (?:panier|sac).*, gras, grossi\\S*
    grouper, guide des tailles, haut de page, hebdomadaire, homme, hop.*panier, hop.? (?:au|dans le) panier, hors
    importer, imprim\\S*, indice, insér\\S*, intervertir, inverser, italique, j['’]ai un (?:bon|code|coupon|chèque).*
    je (?:regarde|compare|continue mes|jette un).*, jet(?:er|ez) un.*, jeter un (?:œil|oeil|coup d['’]œil), joind\\S*
    juste pour regarder, justifier, la solution, la suite.*, laine, lecture, leurs \\S+$, libellés?, lignes par page
    lin, lire, lis(?:ez|ons|-moi)?, localis\\S*, marquer comme, masqu\\S*, mat\\S?, me prévenir, mélang\\S*, mémoriser
    mensuel, mes (?!condoléances|félicitations)\\S+$, mesurer, mettre (?:au|dans le) (?:panier|sac)
    mettre (?:dans|au) (?:mon |le )?(?:sac|panier).*
    mettre (?:en (?:favori|pause|gras|forme|page|évidence|surbrillance|liste)|de côté)
    mettre à jour (?:le |la )?(?:quantité|adresse), mettre en attente, mieux notés?, mode (?:sombre|clair), moins
    moins \\S+, moins d['’].*, montre\\S*, muet, musique (?:oui|non|on|off), ne plus, neuf$, non lus?, non-fumeur
    nos \\S+$, nouvelle (?:recherche|ligne|colonne|page), noyer, numériser, occasion, on regarde, options de livraison
    outils, ouvrir dans.*, par, par (?:mois|an|jour|semaine|date|prix), parcour\\S*
    passer (?:en (?:mode|plein|liste|vue|carte|sombre|clair)|à (?:la (?:page|vue|suite|photo|diapo)|l['’]image)|l['’]intro)
    passer (?:la (?:visite|vidéo|question|pub|suite|présentation)|le (?:tuto|tutoriel|résumé)).*, pause, pdf
    pense-bête, permuter, personnaliser, pivoter, plein écran, plier, plus, plus (?:grand|petit|clair|sombre|fort).*
    plus \\S+, plus d['’].*, ponctuel\\S*, porté par.*, poser une question, pourquoi.*, précédent\\S*, précédente?
    premi(?:er|ère)s?, premier.*, présentation, prochaine?s?, propriétés, puis-je, qu['’]est-ce.*, qu['’]est.*, quand
    que (?:faut-il|dois-je|prendre|mettre|voir).*, quel(?:le)?s?, qui (?:dessert|vole|a|va|joue|vient|est|sont|fait).*
    quoi, raccourc\\S*, rafraîch\\S*, ranger, rapprocher, recadrer, recalculer, récemment.*, récente?s?, recharg\\S*(?! .*(?:compte|carte|forfait|crédit|solde|mobile|téléphone))
    recherch\\S*, reconditionné\\S*, rectifi\\S*
    récupérer (?:le|la|mon|ma) (?:pdf|fichier|facture|relevé|attestation).*, redis.*, redress\\S*, réduire
    réécout\\S*, reformul\\S*, regard\\S*, regroup\\S*, rejou\\S*, relire, relisez, remboursables.*, remonter.*
    rencontrer, renommer, réorganiser, repér\\S*, répét\\S*, replier, répondre$, restreindre, rétablir, retouch\\S*
    retourner l['’]image, retourner la carte, rétrécir, retrouv(?:er|ez) (?:un|une|le|la|mon|ma|l).*, révél\\S*
    revo\\S*, rez-de-chaussée, s['’]entraîner, s['’]exercer, satellite
    sauter (?:la |cette |l['’])?(?:question|étape|intro|pub).*, scanner, scinder.*, ses \\S+$, seulement, similaires?
    simplifi\\S*, simul\\S*, situer, soie, sombre, son (?:activé|coupé), souligner, souvent \\S+ ensemble, standard
    street view, suivant\\S* .*, suivre (?:ma|la) commande, suivre (?:mon|ma|le|la) (?:colis|commande|livraison)
    sur (?:la |une )?(?:carte|plan|map|calendrier), sur place, surligner, survoler, télécharger, télétravail
    téléverser, temps (?:plein|partiel), terminé$
    test(?:er|ez) (?:le |la |mon |ma )?(?:son|micro|caméra|connexion|vitesse).*
    tou(?:t|te|s|tes) (?:les|voir|afficher|déplier|replier|sélectionner|cocher|en un)
    tourner (?:la |le |l['’]|les )?(?:pages?|photo|image|voiture|vue|carte|objet|modèle)
    tout (?:cocher|décocher|voir|lire|afficher|replier|déplier), tout dans.*, tout le \\S+$, toute la \\S+$
    tradui\\S*, trains suivants, tri(?:er|ez)?, trié\\S*, un (?:de plus|de moins|cran|pas en arrière).*, un autre
    un indice, un peu .*, un œil, une (?:de plus|de moins|ligne de plus|part de plus), une autre, une seule fois
    uniquement, végan\\S*, végétalien\\S*, végétarien\\S*, velours, visionner, visiter, voir(?! avec), vols? directs?
    vous aimerez.*, voyez, voyons, vue (?:mer|jardin|sur), y a-t-il, z[–-]a, zoomer
    (?:ajouter un )?(?:signet|marque-page), (?:baisser|monter|couper) (?:le )?(?:son|volume).*, (?:deux|trois) fois.*
    (?:droit|direct|directement|tout de suite) (?:à|au|aux|vers) .*, (?:en|version) pdf
    (?:étape|partie|page|niveau|chapitre|section) \\d+(?: sur \\d+)?, (?:juste|seulement) l[ea]s? .*
    (?:ligne|colonne) (?:au-dessus|en dessous|à gauche|à droite), (?:m['’])?(?:avertir|prévenir|alerter)
    (?:moins de|plus de|jusqu['’]à|dès|à partir de) \\d.*
    (?:repas|petit-déj\\S*|taxes|frais|parking) (?:compris|inclus).*, (?:sans|avec) (?:le )?son
    (?:sans|avec)(?! (?:moi|vous|toi|nous|plaisir|joie|mes|amour|amitié|objection|réserve))
    (?:un )?petit coup d['’]œil, (?:une )?question sur.*
    (?:vider|effacer|réinitialiser) (?:le |les |la |ma )?(?:formulaire|champs?|cases?|sélection|recherche|saisie|dates?|filtres?)
    .* (?:dans le temps|au fil du temps|en échec|en cours)$, .* (?:plus|moins) \\S+$
    .* par (?:catégorie|thème|date|prix|taille|nom|mois|an|semaine|jour|type|couleur|marque|pays|région|personne|part|matière)$
    \\d (?:étoiles?).*, \\d+ (?:adultes?|personnes?|enfants?), \\S+ (?:suivante?|précédente?), ^ce (?:que|qui).*
    ^celles.*, ^ceux.*, ^où
    ajouter (?:à|aux?) (?:la |ma |mes |mon )?(?:liste d['’]envies|envies|wishlist|coups de c(?:œ|oe)ur|playlist|comparatif)
    marquer (?:tout )?comme (?:lu|non lu)e?s?, (?:activer|couper|remettre) (?:le )?(?:son|micro)
    (?:gérer|personnaliser|paramétrer) (?:les |mes )?(?:cookies?|colonnes?|filtres|affichage), essayage virtuel
    foire aux questions, (?:rejouer|recommencer) (?:la partie)?
    (?:mettre|reprendre) (?:la |le )?(?:partie|jeu|vidéo|lecture|musique)(?: en pause)?
    me (?:prévenir|avertir|notifier) (?:quand|dès|du|de la|si).*
    ajouter à la liste d['’]envies
    (?:enregistrer|sauvegarder|garder) (?:la |l['’]|cette |le |cet )(?:recherche|offre|annonce|recette|article|trajet|itinéraire|vidéo|événement|lieu)
    (?:lancer|démarrer|commencer) (?:le |la |l['’])?(?:minuteur|chronomètre|visite|leçon|diaporama|vidéo|lecture|quiz|tutoriel|démo)
    (?:nouvelle|nouveau) (?:partie|recherche|note|document|dossier|onglet), reprendre$, ajouter (?:cc|cci)
    faire la visite, (?:carte|suivre) en direct, suivre un colis
    .* (?:similaires|liée?s|à proximité|récentes?|récents|populaires|recommandée?s)
    .* (?:gratuite|gratuit|inclus|incluse)$, (?:toutes les|tous les) .*, ce qui est .*
    (?:inverser|échanger|permuter) (?:le |la |les |l['’])?(?:départ|villes|sens|ordre|couleurs|trajet|colonnes).*
    saisir (?:le |mon |votre |un |une )?(?:code postal|ville|adresse|date|lieu).*, vus? récemment
    gérer (?:ma |mes |mon )?(?:réservations?|commandes?|voyages?), éviter les .*, figer .*
    (?:copier|partager) le lien.*, dates? flexibles?, casting complet`,
  looks: `
    voir, affich\\S*, cherch\\S*, compar\\S*, écout\\S*, expliqu\\S*, lire, masqu\\S*, montr\\S*, recherch\\S*
    tradui\\S*, comment, combien, où, pourquoi, agrandi\\S*, calcul\\S*, consulter, copi\\S*, converti\\S*
    découvr\\S*, déplier, développer, explor\\S*, exporter, filtr\\S*, imprim\\S*, insér\\S*, localis\\S*, parcour\\S*
    repli\\S*, scanner, tri\\S*, télécharg\\S*, vérifi\\S*, zoomer, me prévenir, me notifier, m['’]avertir
    m['’]alerter, aller (?:à|au|aux), passer (?:l['’]intro|la pub|l['’]annonce), ignorer la pub, sauter, reculer
    regrouper, aligner, dessiner, à propos`,
  besides: `
    similaires
    appartements?, dollars, euros
    ascenseur, balcon, fruits, gluten, lactose, petit, déjeuner, piscine, sucre, terrasse, wifi
    min, je, reste, restons
    \\p{L}\\p{L}\\p{L}+(?:iques?|u?elles?|u?els?|ives?|ifs?|ales?|aux|aires?|euses?|antes?|entes?|ées?), rapides?
    envies, \\p{L}\\p{L}+ibles?, rendus?, clavier, entraînement, patient`,
  trusted: `(?:moyens?|modes?|méthodes?) de paiement, bénéficiaires?, destinataires?, comptes? bancaires?, mandataires?`,
  handles: `
    changer, changez, choisir, choisissez, modifier, modifiez, ouvre
    ouvrez, ouvrir, sélectionner, sélectionnez, utiliser`,
  views: `
    traduction, introduction, illustration, animation, navigation, compatibilité, joueurs, causes
    appartement
    avant-go[uû]t
    à propos, abonné, absences, accès, accessibilité, accessoire, accompagnements?, achats, acteurs?, actions? cotées
    activité, actrices?, actu, actualité, adresse, adulte, aéroports?, affichage, affluence, agence, agencement
    agenda, aide, album, alentours, allergène, allergies?, alternative, ambiances?, ami, analyses?, angles?, année
    annexe, aperçu, api, apparence, appel, après-midi, arbitres?, arbre généalogique, archive, armes?, armures?, arrêt
    arrivée, article, artiste, ascenseur, astuce, attestation, audio.*, auteur, autocollants?, autonomie
    avant[ /-]après, avantages, avers, avertissements?, avis, badges?, bagage, banc d['’]essai, bande originale
    bande-annonce, barème, bars?, base légale, bases? de données, batterie, bénéficiaire, bibliographie, bilan
    billets, biographie, blessés, blessures?, blog, boissons?, boîte (?:auto|manuelle)\\S*, boîte de réception, bonus
    bordure, bornes?.*, boss, boucle, bougie, boutique, branche, brochure, brouillon, bruit, brut, budget, bulle
    bulletins?, bus, buteur, butin, cabines?, cabinet, cadastre, cadre, cafés?, calculateur, calculatrice, calendrier
    calories.*, calques?, campings?, cantine, capacité, capteurs?, capture, caractéristique, carburant
    carnet d['’]entretien, carnet d['’]ordres, carnet de (?:santé|vaccination), carrière, carrosserie, carte, casting
    catalogue, catégorie, cave, cellule, centres? d['’]intérêt, cépages?, certificat, chambres?, chapitre
    charge (?:serveur|cpu|réseau), charges, chat, châteaux?, chauffage, chauffeur, checklist, chiffres?
    circonscription, classement, cliché, code, coffre, colis, collectes?, colonne, coloris, combos?, commandes
    commandes? (?:utiles|clavier), commandes? du jeu, commentaire, compagnies?, comparaison, comparateur, comparatif
    composition, composition d['’]équipe, compte, concessionnaires?, condition, confidentialité, connectique
    connexions, conseil, conservation, conso(?:mmation)?s?, consoles?, contact, contenu.*, contexte, contraste
    contributeur, conversation, convertisseur, coordonnées, correspondance, corrigés?, côté (?:couloir|fenêtre|hublot)
    cotes?, couleur, coulisses, coupes?, couplets?, coups joués, courbe, cours, coût, couverture, critère, critique
    croquis, cuisine, culture, curiosités?, date, définition, délai, demi-portion, départ, dépendances?, dépenses?
    description, desserts?, dessins?, dessous, destinataire, détail, devise, devoirs, diagnostics?, diagramme
    diaporama, dictées?, diesel, différence, dimension, discographie, disponibilité, disposition, disque, distance
    distribution, dividende, dividendes, document, données exif, dos, doses?, dossier, doublure, dpe, durée
    échéances?, échéancier, échelle, écoles, édition, effectifs?, effet, églises?, électrique, emplacement, emploi
    en-tête, enfants?$, enneigement, ensoleillement, entraîneurs?, entrées, entretiens?, environs, épargne, épisode
    équipements?, équipes?, équivalent, erreurs?, escale, espace, essence, estimation, étages?, étapes?, état
    étiquette, événement, examens?, exclusion, exclusions, exemple, exercice, explication, extérieur, extrait, face
    facile à lire, facture, faq, fenêtres?, ferries, fiche, fichier, fil$, file d['’]attente, filmographie, filtre
    foire aux questions, fonds, format, formulaires?, formule, fournitures, frais, franchise
    franchise(?: de)? bagages?, galerie, garantie, garanties, gare, genres?, glossaire, gomme, graphique, grille
    gros plan, guichets?, guide, hauteur, héros, heure, heure d['’]arrivée, histogramme, historique, horaire
    horoscope, hôtels?, hybride, icônes?, îles?, image, index, indicateur, information, infos?, ingrédient, intérêts
    intérieur, intervenant, interviews?, intrigue, inventaire, invité, isolation, itinéraire, jardin, jour
    journal (?:d['’]|des ).*, journaux, journée, jours? d['’]absence, justificatif, kilométrage, lacs?, lait, langue
    largeur, leçon, légende, lettre type, lever du soleil, lexiques?, licences?, ligne de tendance, lignes, ligues?
    likes, liste, liste des.*, lit, livraison, livre blanc, livreurs?, lois?, longueur, lots?, magasin, manuels?
    marées?, marge, matière, matin, médecin, membre, mémoire, mensualités?, mention, menu, messages?, mesure, mesures
    météo, métriques?, métros?, mises? en page, mode, mode d['’]emploi, modèle, modification, mois, monstres?, mot
    moteur, motifs?, mots croisés, mouvement, moyenne, musées?, mutuelle, net, niveau, niveaux, nom
    note de bas de page, notes, notes? de (?:version|mise à jour)|probabilités?, notices?, notification, nouveauté
    nouvel onglet, nouvelle fenêtre, nuances?, numéros? de.*, numéros?.*, obligations?, occupation, offre, ombre
    onglet, opération, opinion, option, ordonnances?, origine, origines, outils? de dessin, ouvertures?, pack, page
    palettes?, panorama, paramètre, parcs?, parking, paroles, partenaire, participant, partitions?, pas$, passager
    pays, péages?, pedigree, peinture, période, personnages?, perspectives, petites lignes, pharmacie
    phases? de la lune, photo, pièce jointe, pièces à fournir, pied, pinceaux, places? assises?, plages?, plan
    planning, plateaux?, plats?, playlist, pneus?, poids, poinçon, point de vente, points? de vue, points? faibles?
    points? forts?, police, polices d['’]écriture, politique, pollens?, portefeuille, portion, portrait, ports
    posologie, postes, potions?, pouls, pour et contre, préférence, préparation, presse, prévision, prises?, prix
    produit, profil, profondeur, programme, progrès, progression, promo, promotion, prononciation
    propriétaires? précédents?, provenance, publications?, puissance, quadrillage, quais?, qualité, quantité, quartier
    question, quêtes?, qui sommes-nous, quota, raccourci, race, radar, radio(?:graphie)?, rang, rangée, rapport
    réalisateurs?, récap, récapitulatif, recette, recherches? enregistrées?, recommandation, records?, recto, reçu
    refrains?, région, réglage, règle, règlement.*, relevés?, remarque, remise, rémunération, répartition, repas
    réponse, réseau, restaurants?, résultat, résumés?, réticule, retour, revenus?, revers, rubrique, saisons?, salaire
    salle de bains?, salle.*, sauce, scènes?, score, scripts?, section, semaine, semelle, sentiers?, séries?
    serveurs?, siège, simulateur, soir, solde, solutions?, sommaire, sommeil, sommets?, sortie, sorts, sources?
    sous-titre, spécification, stades?, stationnement, statistique, stats?, statuts, stock, suggestion, symptôme
    synonyme, synopsis, table des matières, tableau, tableau d['’]affichage, tableau d['’]amortissement, taille, talon
    tarif, taux, teaser, teintes?, témoignage, témoignages, température, tempo
    temps (?:au tour|de parcours|de trajet|de sommeil), temps d['’]attente, temps de cuisson, temps forts, tendance
    tension, tenues?, terminaux?, tests?, texte, textes? de loi, textures?, thème, ticket, tirages, tissu, titres
    touches, trafic, trains?, traitements?, traits?, trajet, trams?, transaction, transcription, transporteurs?
    travaux, tri des déchets, trophées?, trousse, tutoriel, une du jour, ustensiles, vacances, vaccins?
    valeur nutritionnelle, variable, variables, variante, vendeur, vent, verdict, vérifications?, version, verso
    vidéo, ville, vins, vision, visite, visite (?:virtuelle|guidée|3d), vitesse, vocabulaire, voisinage, voitures?
    volume, voyages, voyageur, vue, wagons?, week-end, zoom, \\d+ dernières.*, position, places, créneaux?, questions?
    conditions? (?:générales?|d['’]utilisation|de vente), valeurs? (?:nutritionnelles?|énergétiques?), descriptif
    essayage, orthographe, cookies?, marques?, écoles?, unités?, nombre, zone, fourchette, devoirs rendus
    premier message, raccourcis?, distributeur
    informations?, options?, séances?, égaliseur, minuterie, minuteur, somme, type, meilleurs?`,
  closes: `
    (?:oups.? )?mauvais bouton
    accueil, annuler la (?:saisie|frappe|recherche|sélection|modification), annuler$, bien compris, changé d['’]avis
    compris, continuer (?:(?:mes|les|vos) )?(?:achats|shopping), d['’]accord.? compris, désélection, désélectionner
    finalement.*, ignorer$, j['’]ai changé d['’]avis, j['’]ai compris
    je (?:garde|conserve|réfléchis|passe mon tour|ne préfère pas).*, je (?:ne fais que|fais juste que) .*
    je préfère pas.*, je reste, juste pour regarder, laisse(?:r|z)? (?:tomber|comme ça).*
    laisser (?:tel quel|comme ça|en l['’]état), masquer, me le rappeler.*
    ne (?:pas|rien) (?:supprimer|résilier|envoyer|changer|faire|quitter).*, non merci, non$, ok.? compris
    pas (?:aujourd['’]hui|intéressée?|pour moi|tout de suite|encore|maintenant).*
    pas (?:mon (?:style|truc)|à mon goût), passer$, peut-être (?:plus tard|une autre fois), plus tard
    plutôt (?:plus tard|pas), plutôt à l['’]année, poursuivre (?:(?:mes|les|vos) )?achats, reculer, rester, retour
    retourner (?:à|au|aux|en|sur|vers), revenez, revenir, tout désélectionner, une autre fois
    (?:garder|conserver) (?:(?:mon|ma|mes|le|la|l['’]|les|cette|ce) ?)*(?:compte|abonnement|forfait|offre|formule|commande|réservation|rendez-vous|réglages?|modifications?|brouillon|version|contrat)
    (?:re)?demande(?:z|r)?-moi.*, non.? merci.*, (?:revenir|retourner) en arrière
    fermer (?:(?:le|la|les|l['’]|cette|ce) ?)?(?:menu|fenêtre|dialogue|onglets?|panneau|aperçu|détails|filtres?|carte|recherche|calendrier|galerie|image|photo|vidéo|lecteur|notification|message|bannière|pub|note|aide|liste|commentaires|panier|légende|éditeur|vue)$
    ferme[rz]$`,
};
