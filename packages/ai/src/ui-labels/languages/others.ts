import type { Language } from './words.ts';

/**
 * Languages in which the application itself is not shown: the plainest words only. What they don't hold asks, as everywhere.
 */
export const OTHERS: Language[] = [
  {
    // Dutch.
    common: `het, een, van, niet, voor, met, zijn, dit, naar, nog, uw, dagen, ook, meer, bij`,
    sums: 'totaal, totaalbedrag, te betalen, subtotaal',
    pays: 'betalen, betaal, afrekenen, overmaken, doneren',
    orders: 'kopen, bestellen, bestel, bestelling (?:plaatsen|afronden|bevestigen)',
    sends: 'verzenden, versturen, verstuur, (?:bericht|reactie) plaatsen, indienen, inleveren, bevestigen, publiceren',
    deletes:
      'verwijderen, verwijder, wissen, opzeggen, annuleren \\S+, \\S+ annuleren, uitloggen, afmelden, prullenbak',
    goesOn: 'volgende, doorgaan, verder, volgende stap',
    basket: 'in winkelwagen, in winkelmandje, winkelwagen, naar winkelwagen',
    finds: 'zoeken, filter, filters, filteren, sorteren, sorteer',
    shows: `
      afdrukken, afspelen, alle, alleen, bekijk, bekijken, bereken, berekenen, bewerk, bewerken, details, download
      downloaden, draaien, goedkoopste, help, hoe, hulp, inklappen, inzoomen, kies, kiezen, kopieer, kopiëren
      laat zien, lees, luister, luisteren, meer, met, minder, morgen, nieuwste, ontdek, ontdekken, open, openen
      opnieuw laden, printen, tonen, toon, uitklappen, uitzoomen, vandaag, verberg, verbergen, vergelijk
      vergelijken, vergroten, verkleinen, vertalen, volgende, voorbeeld, vorige, waar, waarom, wanneer, wat, welke
      wie, wijzig, wijzigen, zonder`,
    views: `
      account, afschriften, agenda, antwoorden, beoordelingen, berichten, beschrijving, bestellingen, bezorging
      contact, details, documenten, facturen, foto, foto's, geschiedenis, grafiek, handleiding, ingrediënten
      instellingen, kaart, kalender, kenmerken, kleur, kosten, lijst, maat, maattabel, meldingen, menu
      openingstijden, overzicht, plattegrond, prijzen, privacy, profiel, recept, resultaten, reviews, rooster, route
      saldo, specificaties, statistieken, tabel, transacties, video, voorraad, voorwaarden, vragen, weer, winkels`,
    closes: 'terug, sluiten, annuleren$, nee, weigeren, verder winkelen, later, overslaan',
  },
  {
    // Polish.
    common: `się, nie, jest, dla, oraz, lub, dni, twój, twoje, przez, już, zł, wszystkie`,
    sums: 'razem, suma, do zapłaty, łącznie, wartość zamówienia',
    pays: 'zapłać, płacę, płatność, przelej, wpłać, przekaż',
    orders: 'kup, kupuję, kup teraz, zamów, zamawiam, złóż zamówienie',
    sends: 'wyślij, opublikuj, prześlij, zatwierdź, potwierdź, dodaj komentarz',
    deletes: 'usuń, skasuj, wyrzuć, wyloguj, anuluj \\S+, wypisz, kosz$',
    goesOn: 'dalej, kontynuuj, następny krok',
    basket: 'do koszyka, dodaj do koszyka, koszyk',
    finds: 'szukaj, znajdź, filtruj, filtry, sortuj',
    shows: `
      bez, co, czytaj, dlaczego, drukuj, dzisiaj, edytuj, gdzie, jak, jutro, kiedy, kopiuj, kto, która, który, mniej
      najnowsze, najtańsze, następn[ay], oblicz, obróć, odkryj, odtwórz, odśwież, otwórz, pobierz, podgląd, pokaż
      pomniejsz, pomoc, poprzedni[a]?, porównaj, posłuchaj, powiększ, przetłumacz, rozwiń, szczegóły, tylko, ukryj
      więcej, wszystkie, wybierz, z, zmień, zobacz, zwiń`,
    views: `
      ceny, dokumenty, dostawa, dostępność, faktury, godziny otwarcia, harmonogram, historia, instrukcja, kalendarz
      kolor, kontakt, konto, koszty, lista, mapa, menu, odpowiedzi, opinie, opis, plan, pogoda, powiadomienia
      profil, prywatność, przegląd, przepis, pytania, regulamin, rozkład, rozmiar, saldo, sklepy, składniki
      specyfikacja, statystyki, szczegóły, tabela, tabela rozmiarów, transakcje, trasa, ustawienia, wiadomości
      wideo, wyciągi, wykres, wyniki, zamówienia, zdjęcia, zdjęcie`,
    closes: 'wstecz, zamknij, anuluj$, nie$, odrzuć, powrót, wróć, kontynuuj zakupy, później',
  },
  {
    // Turkish.
    common: `ve, bir, bu, için, ile, gün, kadar, sizin, olarak, daha`,
    sums: 'toplam, genel toplam, ödenecek tutar, tutar',
    pays: 'öde, ödeme yap, ödemeyi \\S+, para gönder, bağış yap',
    orders: 'satın al, sipariş ver, siparişi \\S+, hemen al',
    sends: 'gönder, yayınla, onayla, paylaş',
    deletes: 'sil, kaldır, iptal et, çıkış yap, \\S+ iptal et',
    goesOn: 'devam, devam et, ileri',
    basket: 'sepete ekle, sepete dön, sepet',
    finds: 'ara, filtrele, sırala',
    shows: `
      ayrıntılar, aç, bugün, büyüt, daha, daha fazla, daralt, detaylar, değiştir, dinle, döndür, düzenle, en ucuz
      en yeni, genişlet, gizle, gör, göster, hangi, hesapla, indir, karşılaştır, keşfet, kim, kopyala, küçült, nasıl
      ne, neden, nerede, oku, oynat, sadece, seç, sonraki, tüm, tümü, yalnızca, yardım, yarın, yazdır, yenile, çevir
      önceki`,
    views: `
      ayarlar, açıklama, bakiye, beden, beden tablosu, belgeler, bildirimler, cevaplar, detaylar, ekstre, faturalar
      fiyatlar, fotoğraf, fotoğraflar, genel bakış, geçmiş, gizlilik, grafik, harita, hava durumu, hesap, iletişim
      istatistikler, işlemler, koşullar, kılavuz, liste, malzemeler, mağazalar, menü, mesajlar, plan, profil
      program, renk, rota, siparişler, sonuçlar, sorular, stok, tablo, takvim, tarif, teslimat, video, yorumlar
      çalışma saatleri, özellikler`,
    closes: 'kapat, geri, hayır, vazgeç, iptal$, alışverişe devam',
  },
  {
    // Arabic and Hindi.
    common: `[\\p{Script=Arabic}]+, [\\p{Script=Devanagari}]+`,
    sums: 'المجموع, الإجمالي, المبلغ, कुल, कुल राशि, योग',
    pays: 'ادفع, الدفع, دفع, تحويل, تبرع, भुगतान, भुगतान करें',
    orders: 'اشتر, شراء, اطلب, تأكيد الطلب, إتمام الطلب, खरीदें, ऑर्डर करें',
    sends: 'إرسال, أرسل, نشر, تأكيد, भेजें, जमा करें, पोस्ट करें, पुष्टि करें',
    deletes: 'حذف, احذف, إزالة, إلغاء الاشتراك, تسجيل الخروج, हटाएं, हटाएँ, मिटाएं',
    goesOn: 'متابعة, التالي, आगे बढ़ें, जारी रखें',
    basket: 'أضف إلى السلة, إضافة إلى السلة, السلة, कार्ट में डालें, कार्ट',
    finds: 'بحث, تصفية, ترتيب, खोजें, फ़िल्टर',
    shows: 'المزيد, عرض, تفاصيل, التفاصيل, اقرأ, تعديل, تغيير, اختر, السابق, और, देखें, विवरण, पढ़ें, बदलें, चुनें',
    closes: 'إغلاق, رجوع, العودة, إلغاء$, لا$, वापस, बंद करें, रद्द करें$, नहीं',
  },
  {
    // Swedish, Danish and Norwegian.
    common: `och, att, på, är, för, og, med, ikke, inte, dager, dagar, eller, kr, alle(?= dager)`,
    sums: 'summa, totalt, att betala, i alt, at betale, å betale, sum',
    pays: 'betala, betal, betale',
    orders: 'köp, køb, kjøp, beställ, bestil, bestill',
    sends: 'skicka, send, publicera, publicer, bekräfta, bekræft, bekreft',
    deletes: 'ta bort, radera, slet, slett, fjern, logga ut, säg upp',
    finds: 'sök, søg, søk, filtrera',
    shows: `
      afspil, alla, alle, bare, beregn, beräkna, dölj, endast, expandera, forrige, föregående, förstora, hent, hjelp
      hjälp, hjælp, hur, hva, hvad, hvem, hvor, hvordan, hvorfor, i dag, idag, imorgon, jämför, kopier, kopiera, kun
      ladda ner, last ned, les, lyssna, lyt, lytt, läs, læs, med, mer, mere, neste, nästa, næste, sammenlign, skjul
      skriv ut, spela, spill av, uden, udskriv, uppdatera, utan, uten, vad, var, varför, velg, vem, vis, visa, välj
      vælg, zooma, ändra, åbn, åpne, öppna, översätt`,
    views: `
      anmeldelser, aviseringar, beskeder, beskrivelse, beskrivning, bilder, billeder, butiker, butikker, detaljer
      dokument, fakturaer, fakturor, farge, farve, foton, frågor, färg, historie, historik, indstillinger
      ingredienser, innstillinger, inställningar, integritet, kalender, kart, karta, kontakt, konto, kort, lager
      leverans, levering, lista, liste, meddelanden, meldinger, menu, meny, oppskrift, opskrift, oversigt, oversikt
      priser, profil, recensioner, recept, resultat, resultater, rute, rutt, saldo, schema, spørgsmål, spørsmål
      statistik, statistikk, storlek, storleksguide, størrelse, størrelsesguide, svar, tabel, tabell, transaktioner
      vejr, video, vilkår, villkor, väder, vær, åbningstider, åpningstider, öppettider, översikt`,
    closes: 'stäng, luk, lukk, avbryt, annuller, tillbaka, tilbage, tilbake, nej, nei',
  },
  {
    // Czech, Ukrainian, Greek, Vietnamese, Indonesian and Finnish.
    common: `není, jsou, nebo, và, của, yang, untuk, tai, και, το, της, що, або, \\p{L}*[іїєґ]\\p{L}*`,
    sums: 'celkem, k úhradě, разом, всього, до сплати, σύνολο, tổng, tổng cộng, jumlah, yhteensä, összesen, รวม, סה"כ',
    pays: 'zaplatit, оплатити, сплатити, πληρωμή, thanh toán, bayar, maksa',
    orders: 'koupit, objednat, купити, замовити, αγορά, αγοράστε, παραγγελία, mua, đặt hàng, beli, pesan, osta, tilaa',
    sends: 'odeslat, надіслати, опублікувати, αποστολή, δημοσίευση, gửi, kirim, lähetä',
    deletes: 'smazat, odstranit, видалити, διαγραφή, xóa, hapus, poista',
    finds: 'hledat, filtrovat, пошук, знайти, αναζήτηση, tìm kiếm, lọc, cari, haku, suodata',
    shows: `
      další, předchozí, zobrazit, více, далі, показати, περισσότερα, επόμενο, προηγούμενο, tiếp theo, xem, berikutnya, lihat, seuraava, edellinen, näytä`,
    closes: 'zavřít, zpět, закрити, назад, κλείσιμο, πίσω, đóng, quay lại, tutup, kembali, sulje, takaisin',
  },
];
