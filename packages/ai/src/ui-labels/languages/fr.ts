import { either } from '../words.ts';
import type { Language } from './words.ts';

const ACTS = either(`
  déployer(?! (?:(?:le|la|les) )?(?:menu|liste|tout|toutes|options|panneau)), mettre en (?:production|ligne), activer, terminer, restaurer, rétablir, redémarrer, éteindre, détruire, exécuter, lancer
  postuler, candidater, demander (?:un|une|le|la|l['’]).+, faire une demande, [sm]['’]inscrire, créer (?:un |mon )?compte, prendre rendez-vous, installer, mettre à jour maintenant
  voter pour, signaler, suspendre, exclure, bannir, rejoindre, accorder, (?:accepter|refuser) (?:l['’]|la |le |cette )?(?:invitation|offre|demande|conditions|proposition), appeler
  arrêter (?:l['’]|le |la )?(?:instance|processus|serveur|service), quitter (?:le |la )?(?:groupe|équipe|réunion)`);
const CHANGES = either(`
  remplacer, écraser, approuver, fusionner, partager, inviter, révoquer, signer, transférer, [sm]['’]abonner, bloquer`);
const ALONE = either("voter, suivre, ne plus suivre, j['’]aime, demander, arrêter, accepter, refuser, rejoindre");
const NOT = either(`recherche, historique, fenêtre, ma commande, mode, notifications, sous-titres`);
const HOW = '(?<!(?:moyens?|modes?|historique|date|état|statut) (?:de |des |du ))';
const MONEY = "(?:transf[ée]rer|virer) (?:de l['’]argent|des fonds)";

export const FRENCH: Language = {
  names: `
    envoyer (?:à|a) l['’]arri[èe]re(?:-plan)?, envoyer vers l['’]arri[èe]re, (?:réinitialiser|effacer|supprimer) (?:tous )?les filtres, (?:retirer|supprimer|enlever) (?:.+ )?du panier, (?:retirer|supprimer) le (?:code|coupon)
    rechercher et remplacer, ^remplacer par, ^fusionner (?:les )?cellules`,
  pays: `payez, ^je paie, ^je paye, ^je règle, ^je donne, donnez, 
    payer, régler, ${HOW}paiement, virement, ${MONEY}, faire un don, enchérir, placer (?:une |mon )?enchère`,
  orders: `achetez, commandez, ^j['’]achète, ^je commande, ^je réserve, réservez maintenant, 
    acheter, commander, passer (?:la |ma |votre )?commande, réserver maintenant
    (?:je )?(?:valider?|confirmer?|finaliser?|terminer?|envoyer?) (?:(?:la|ma|votre|mon|le|cette|notre) )?(?:commande|achat|réservation|panier)`,
  deals:
    '^réserver, ^louer, ^renouveler, ^vendre, ^parier, ^rembourser, ^souscrire, (?:essayer|essai) gratuit(?:ement)?',
  sends: `envoyez, publiez, validez, confirmez, ^j['’]envoie, ^je publie, ^je (?:valide|confirme), 
    envoyer, soumettre, publier, valider, confirmer, ^rendre (?:le |mon |la |ma )?(?:devoir|copie|travail), ^poster
    ^(?:laisser|ajouter|écrire) un (?:commentaire|avis), ^remettre (?:le |mon |la |ma )?(?:devoir|copie|travail)`,
  deletes: `supprimez, effacez, tout (?:supprimer|écraser|effacer), annulez, désinscri(?:re|ption), enlever, ôter, rejeter les modifications, 
    supprimer, effacer, corbeille, vider, se déconnecter, déconnexion, désinstaller, réinitialiser, ne pas enregistrer, ^jeter
    ignorer les modifications, se désabonner, me désabonner, résilier, désactiver, retirer, abandonner, formater (?:le |la )?(?:disque|carte|clé|volume)
    annuler (?:(?:la|ma|mon|le|l['’]|cette|votre) ?)?(?:commande|abonnement|réservation|rendez-vous|inscription|voyage|vol|virement|paiement)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| et) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    (?:changer|modifier|réinitialiser)(?: le| votre| mon)? mot de passe, double authentification, validation en deux étapes
    authentification à deux facteurs, paramètres de sécurité, clé (?:de sécurité|d['’]accès), codes? de (?:récupération|secours)
    mot de passe d['’]application, jeton d['’]accès, autoriser, accorder l['’]accès, (?:supprimer|fermer|clôturer)(?: le| mon| votre)? compte`,
  yes: 'oui',
  saves: `enregistrer, sauvegarder, enregistrer les modifications`,
  clears: `tout effacer, effacer, réinitialiser`,
  sums: `total, sous-total, total ttc, à payer, à régler, net à payer, montant total, montant dû`,
  costs: `montant, prix, payer, régler, quantité, frais`,
  goesOn: 'continuer, suivant, poursuivre, étape suivante',
  leads: '(?:aller|passer|continuer) (?:à|vers|au) (?:(?:la|le) )?(?:caisse|paiement|livraison)',
  basket: `
    (?:(?:mon|votre) )?panier, ajouter au panier, (?:modifier|voir|retour au|revenir au|retourner au|mettre à jour le) (?:(?:le|mon|votre) )?panier, ajouter (?:à|aux) (?:(?:ma|la|mes) )?(?:liste|favoris|envies), mettre de côté`,
  coupon: `
    (?:appliquer|ajouter|utiliser|saisir|entrer) (?:(?:un|le|mon) )?(?:code|bon|coupon|chèque cadeau|carte cadeau).*, appliquer, code promo`,
  finds: `(?:moins de|jusqu['’]à|plus de|entre)(?=[^\\p{L}]*\\d), 
    rechercher, chercher, recherche, filtrer, filtres?, trier, affiner, moins chers?, plus récents?, prix croissant, prix décroissant, vérifier la disponibilité, tout effacer, \\S+ uniquement`,
  shows: `haut de page, faire défiler, éditer, vue, vues, rafraîchir, recharger, informations?, taille, cacher, choisissez, sélectionnez, modifiez, voyez, découvrez, découvrir, affichez, mettre à jour (?:le |la )?(?:quantité|adresse), ajuster, configurer, personnaliser, \\S+ (?:suivante?|précédente?), développer, réduire, déplier, replier, étendre, montrer, police, propriétés, préférences, enregistrer sous, tout sélectionner, autres?, dupliquer, exporter, importer, plein écran, rétablir, pause, lecture, dossier, parcourir, consulter, explorer, pivoter, recadrer, mettre en attente, libellés?, déplacer, fichier, outils, paramètres, notifications, compte, profil, copier le lien, corriger, suivre le colis, 
    afficher, voir, masquer, détails?, plus, moins, en savoir, lire, ouvrir(?! un compte), aperçu, comparer, imprimer, télécharger, agrandir, zoomer, écouter, regarder, avis, description, tailles?, couleurs?, guide des tailles
    photos?, images?, carte, plan, aide, contact, conditions, confidentialité, choisir, sélectionner, changer, modifier, renommer, copier, charger, actualiser, calculer, précédente?, page suivante, récapitulatif
    joindre, emoji, insérer, gras, italique, format, menu, ajouter (?:(?:un|une|des|autre) )*(?:photos?|images?|fichiers?|notes?|adresse|personne|voyageur|ligne|pièce jointe|message|destinataire|produit), enregistrer (?:le |comme |en )?brouillon
    répondre, marquer comme, archiver, traduire, facture, suivre (?:ma|la) commande, utiliser une autre, poser une question, me prévenir`,
  closes: `revenez, désélection, fermer (?:l['’]|la |le |les )?(?:infobulle|panneau|onglet|filtres?|image|galerie|carte|aide|message|recherche), 
    annuler$, fermer$, fermer (?:le menu|la fenêtre), retour, revenir, retourner, non$, non merci, plus tard, pas maintenant, passer$, ignorer$, garder, conserver, tout désélectionner, désélectionner
    continuer (?:(?:mes|les|vos) )?(?:achats|shopping), poursuivre (?:(?:mes|les|vos) )?achats, accueil, compris`,
};
