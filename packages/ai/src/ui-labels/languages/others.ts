import type { Language } from './words.ts';

/**
 * Languages in which the application itself is not shown: the plainest words only. What they don't hold asks beside a sum and
 * at the end of a form, as everywhere.
 */
export const OTHERS: Language[] = [
  {
    // Dutch.
    sums: 'totaal, totaalbedrag, te betalen, subtotaal',
    pays: 'betalen, betaal, afrekenen, overmaken, doneren',
    orders: 'kopen, bestellen, bestel, bestelling (?:plaatsen|afronden|bevestigen)',
    sends: 'verzenden, versturen, verstuur, (?:bericht|reactie) plaatsen, indienen, inleveren, bevestigen, publiceren',
    deletes:
      'verwijderen, verwijder, wissen, opzeggen, annuleren \\S+, \\S+ annuleren, uitloggen, afmelden, prullenbak',
    goesOn: 'volgende, doorgaan, verder, volgende stap',
    basket: 'in winkelwagen, in winkelmandje, winkelwagen, naar winkelwagen',
    finds: 'zoeken, filter, filters, filteren, sorteren, sorteer',
    shows:
      'meer, minder, toon, bekijk, bekijken, details, lees, wijzig, wijzigen, bewerk, bewerken, kies, kiezen, voorbeeld',
    closes: 'terug, sluiten, annuleren$, nee, weigeren, verder winkelen, later, overslaan',
  },
  {
    // Polish.
    sums: 'razem, suma, do zapłaty, łącznie, wartość zamówienia',
    pays: 'zapłać, płacę, płatność, przelej, wpłać, przekaż',
    orders: 'kup, kupuję, kup teraz, zamów, zamawiam, złóż zamówienie',
    sends: 'wyślij, opublikuj, prześlij, zatwierdź, potwierdź, dodaj komentarz',
    deletes: 'usuń, skasuj, wyrzuć, wyloguj, anuluj \\S+, wypisz, kosz$',
    goesOn: 'dalej, kontynuuj, następny krok',
    basket: 'do koszyka, dodaj do koszyka, koszyk',
    finds: 'szukaj, znajdź, filtruj, filtry, sortuj',
    shows:
      'więcej, mniej, pokaż, zobacz, szczegóły, czytaj, zmień, edytuj, wybierz, podgląd, następn[ay], poprzedni[a]?',
    closes: 'wstecz, zamknij, anuluj$, nie$, odrzuć, powrót, wróć, kontynuuj zakupy, później',
  },
  {
    // Turkish.
    sums: 'toplam, genel toplam, ödenecek tutar, tutar',
    pays: 'öde, ödeme yap, ödemeyi \\S+, para gönder, bağış yap',
    orders: 'satın al, sipariş ver, siparişi \\S+, hemen al',
    sends: 'gönder, yayınla, onayla, paylaş',
    deletes: 'sil, kaldır, iptal et, çıkış yap, \\S+ iptal et',
    goesOn: 'devam, devam et, ileri',
    basket: 'sepete ekle, sepete dön, sepet',
    finds: 'ara, filtrele, sırala',
    shows: 'daha fazla, daha, göster, gör, ayrıntılar, detaylar, oku, değiştir, düzenle, seç, sonraki, önceki',
    closes: 'kapat, geri, hayır, vazgeç, iptal$, alışverişe devam',
  },
  {
    // Arabic and Hindi.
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
    sums: 'summa, totalt, att betala, i alt, at betale, å betale, sum',
    pays: 'betala, betal, betale',
    orders: 'köp, køb, kjøp, beställ, bestil, bestill',
    sends: 'skicka, send, publicera, publicer, bekräfta, bekræft, bekreft',
    deletes: 'ta bort, radera, slet, slett, fjern, logga ut, säg upp',
    finds: 'sök, søg, søk, filtrera',
    shows: 'visa, vis, nästa, næste, neste, föregående, forrige, läs, læs, les, mer, mere, ändra, välj, vælg, velg',
    closes: 'stäng, luk, lukk, avbryt, annuller, tillbaka, tilbage, tilbake, nej, nei',
  },
  {
    // Czech, Ukrainian, Greek, Vietnamese, Indonesian and Finnish.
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
