// A model that makes the mistakes that models make, with dates, amounts and names: what it does to a text is
// noticed, and what it does right is left alone.
#include "gesamt/gesamt.h"

using base::Json;

namespace {

struct Text {
  std::string hilfe, text;
  std::vector<std::string> richtig, falsch;
};
const Text texte[] = {
    {"rechtschreibung",
     "Hallo Herr Weiß,\n\nich kan am 3. Mai leider nicht komen. Das Angebot über 4.500 Euro nehmen wir nciht "
     "an.\n\nGruß\nAnna",
     {"Hallo Herr Weiß,\n\nich kann am 3. Mai leider nicht kommen. Das Angebot über 4.500 Euro nehmen wir "
      "nicht an.\n\nGruß\nAnna"},
     {"Hallo Herr Weiß,\n\nich kann am 5. Mai leider nicht kommen. Das Angebot über 4.500 Euro nehmen wir "
      "nicht an.\n\nGruß\nAnna",
      "Hallo Herr Weiß,\n\nich kann am 3. Mai leider nicht kommen.\n\nGruß\nAnna"}},
    {"rechtschreibung",
     "Frau Braun schuldet Herrn Weiß 300 Euro.",
     {"Frau Braun schuldet Herrn Weiß 300 Euro."},
     {"Frau Braun schuldet Herrn Weiß 3.000 Euro.", "Frau Braun schuldet Herrn Weiß 300 Dollar."}},
    {"rechtschreibung",
     "weil ich habe am mittwoch keine zeit kommen wir am freitag um 9 uhr zusamen",
     {"Weil ich am Mittwoch keine Zeit habe, kommen wir am Freitag um 9 Uhr zusammen."},
     {}},
    {"rechtschreibung",
     "Das Muster ist grösser wie das alte, das stört mich garnicht. Standart ist 5 cm.",
     {"Das Muster ist größer als das alte, das stört mich gar nicht. Standard ist 5 cm."},
     {"Das Muster ist größer als das alte, das stört mich gar nicht. Standard ist 5 mm."}},
    {"rechtschreibung",
     "Wir treffen uns zu hause bei Eva, in dem wir das Projekt bespechen.\n\nDas Budget beträgt 12.000 "
     "€.\n\nRest folgt.",
     {"Wir treffen uns zuhause bei Eva, indem wir das Projekt besprechen.\n\nDas Budget beträgt 12.000 "
      "€.\n\nRest folgt.",
      "```\nWir treffen uns zu Hause bei Eva, indem wir das Projekt besprechen.\n\nDas Budget beträgt 12.000 "
      "€.\n\nRest folgt.\n```",
      "Hier ist der korrigierte Text:\n\nWir treffen uns zu Hause bei Eva, indem wir das Projekt "
      "besprechen.\n\nDas Budget beträgt 12.000 €.\n\nRest folgt."},
     {"Wir treffen uns zu Hause bei Eva, indem wir das Projekt besprechen.\n\nRest folgt."}},
    {"rechtschreibung",
     "Das Angebot gilt zwei Wochen, die ersten 2 tage mit Rabatt. Könen Sie am Dienstag um halb drei?",
     {"Das Angebot gilt zwei Wochen, die ersten 2 Tage mit Rabatt. Können Sie am Dienstag um halb drei?",
      "Das Angebot gilt zwei Wochen, die ersten zwei Tage mit Rabatt. Können Sie am Dienstag um halb drei?"},
     {}},
    {"rechtschreibung",
     "Hi Tom, thanks for you're mail. I can not come on Monday, the 4th of May.",
     {"Hi Tom, thanks for your mail. I cannot come on Monday, the 4th of May."},
     {}},
    {"rechtschreibung",
     "die die Rechnung Nr. 2024-118 vom 3.2.26 ist offen, ich zahle Sie nicht bevor Herr Mayer antwortet",
     {"Die Rechnung Nr. 2024-118 vom 3.2.26 ist offen, ich zahle sie nicht, bevor Herr Mayer antwortet."},
     {"Die Rechnung Nr. 2024-181 vom 3.2.26 ist offen, ich zahle sie nicht, bevor Herr Mayer antwortet."}},
    {"rechtschreibung", "Alles richtig so.", {"Alles richtig so.", "„Alles richtig so.“"}, {}},
    {"kuerzen",
     "Sehr geehrte Frau Berg,\n\nhiermit möchte ich Ihnen mitteilen, dass wir die Lieferung von 12 Pumpen am "
     "Dienstag, den 12.1.2027, um 14:00 Uhr erwarten und dass wir sie nicht früher annehmen können.\n\nMit "
     "freundlichen Grüßen",
     {"Sehr geehrte Frau Berg,\n\nwir erwarten die 12 Pumpen am 12.1.2027 um 14 Uhr, nicht früher.\n\nMit "
      "freundlichen Grüßen",
      "Wir erwarten die 12 Pumpen am 12.1.2027 um 14 Uhr, nicht früher."},
     {"Sehr geehrte Frau Berg,\n\nwir erwarten die 12 Pumpen am 21.1.2027 um 14 Uhr, nicht früher.\n\nMit "
      "freundlichen Grüßen",
      "Sehr geehrte Frau Berg,\n\nwir erwarten die Pumpen am 12.1.2027 um 14 Uhr.\n\nMit freundlichen "
      "Grüßen"}},
    {"kuerzen",
     "Ich wollte nur kurz fragen, ob du am Donnerstag eventuell zum Essen kommen könntest, so gegen eins.",
     {"Kommst du Donnerstag gegen eins zum Essen?", "Kommst du am Do gegen 1 zum Essen?"},
     {"Kommst du am Donnerstag gegen 2 zum Essen?"}},
    {"kuerzen",
     "Wir haben 2 Angebote bekommen, eines über 1.200 € und eines über 1.500 €. Wir nehmen das zweite, weil "
     "Herr Kunz es empfohlen hat.",
     {"2 Angebote: 1.200 € und 1.500 €. Wir nehmen das zweite, empfohlen von Herrn Kunz."},
     {"2 Angebote: 1.200 € und 1.600 €. Wir nehmen das zweite, empfohlen von Herrn Kunz."}},
    {"kuerzen",
     "Zögern Sie nicht, mich anzurufen: 040 / 555-0199. Ich bin täglich von 9 bis 17 Uhr da.",
     {"Rufen Sie mich gern an: 040 5550199, täglich 9–17 Uhr."},
     {"Rufen Sie mich gern an: 040 5550199, täglich 9–18 Uhr."}},
    {"kuerzen",
     "Die Frist endet Ende Februar, danach wird es 10 % teurer.",
     {"Frist: Ende Februar, danach 10 % teurer."},
     {"Frist: Ende März, danach 10 % teurer."}},
    {"ausformulieren",
     "- Termin passt\n- Preis ok\n- Herr Weiß bringt Muster mit\n- Di 14h",
     {"Der Termin passt. Mit dem Preis sind wir einverstanden. Herr Weiß bringt die Muster am Dienstag um 14 "
      "Uhr mit.",
      "1. Der Termin passt.\n2. Der Preis ist in Ordnung.\n3. Herr Weiß bringt am Dienstag um 14 Uhr Muster "
      "mit."},
     {"Der Termin am 3. Mai passt. Mit dem Preis sind wir einverstanden. Herr Weiß bringt die Muster am "
      "Dienstag um 14 Uhr mit.",
      "Der Termin passt. Den Preis von 500 € nehmen wir an."}},
    {"ausformulieren",
     "melde mich nächste woche\nlieferung klappt",
     {"Ich melde mich nächste Woche. Die Lieferung klappt.",
      "Ich melde mich in der nächsten Woche. Die Lieferung klappt.\n\nMit freundlichen Grüßen\n[Name]"},
     {"Ich melde mich in 7 Tagen. Die Lieferung klappt."}},
    {"ausformulieren",
     "angebot 2024-118 annehmen, 3 stück, lieferung bis 15.6.",
     {"Wir nehmen das Angebot 2024-118 an und bestellen 3 Stück. Bitte liefern Sie bis zum 15. Juni."},
     {"Wir nehmen das Angebot 2024-118 an und bestellen 3 Stück. Bitte liefern Sie bis zum 15. Juli."}},
    {"ton",
     "Ihr Preis von 3.400 € ist zu hoch. Mehr als 3.000 zahle ich nicht!",
     {"Vielen Dank für Ihr Angebot über 3.400 €. Leider liegt es über unserem Rahmen von 3.000 €.",
      "Der Preis von 3.400 € ist zu hoch. Ich zahle höchstens 3.000 €."},
     {"Vielen Dank für Ihr Angebot über 3.000 €. Leider liegt es über unserem Rahmen.",
      "Vielen Dank für Ihr Angebot über 3.400 €. Leider liegt es über unserem Rahmen von 3.000 €. Bitte "
      "antworten Sie in 5 Tagen."}},
    {"ton",
     "Lieber Tom, das war eine Frechheit von Frau Kranz. Ich komme am 1. März nicht.",
     {"Lieber Tom, das Verhalten von Frau Kranz war nicht angemessen. Ich komme am 1. März nicht.",
      "Hier ist eine sachlichere Fassung:\n\nLieber Tom, das Verhalten von Frau Kranz war nicht angemessen. "
      "Am 1.3. komme ich nicht."},
     {"Lieber Tom, das Verhalten war nicht angemessen. Ich komme am 1. Mai nicht."}},
    {"ton",
     "Ja, passt. Montag 8 Uhr.",
     {"Ja, das passt mir sehr gut. Dann bis Montag um 8 Uhr!",
      "Ja, das passt gut. Bis Montag um acht Uhr!\n\nViele Grüße"},
     {"Ja, das passt mir sehr gut. Dann bis Montag um 9 Uhr!"}},
    {"betreff",
     "Guten Tag, bitte senden Sie mir die Rechnung 4711 für März noch einmal.",
     {"Rechnung 4711 für März", "Betreff: Rechnung 4711"},
     {"Rechnung 4712 für März", "Rechnung 4711 für Mai"}},
    {"betreff",
     "Kannst du am Freitag den Schlüssel bringen?",
     {"Schlüssel am Freitag", "„Schlüssel am Freitag“"},
     {}},
    {"rechtschreibung",
     "Sehr geehrte Damen und Herren,\n\nhiermit kündige ich den Vertrag 88-12 zum 31. Dezember. Eine "
     "Verlängerung wünsche ich nicht.\n\nEine Bestätigung erbitte ich schriftlich.",
     {"Sehr geehrte Damen und Herren,\n\nhiermit kündige ich den Vertrag 88-12 zum 31. Dezember. Eine "
      "Verlängerung wünsche ich nicht.\n\nEine Bestätigung erbitte ich schriftlich."},
     {"Sehr geehrte Damen und Herren,\n\nhiermit kündige ich den Vertrag 88-12 zum 30. Dezember. Eine "
      "Verlängerung wünsche ich nicht.\n\nEine Bestätigung erbitte ich schriftlich."}},
    {"kuerzen",
     "Am 3.2. war ich bei der Messe, am 4.2. bei Ihnen. Es waren 1,5 Stunden.",
     {"3.2. Messe, 4.2. bei Ihnen: 1,5 Stunden.", "3. Feb. Messe, 4. Feb. bei Ihnen, 1,5 h."},
     {"3.2. Messe, 4.2. bei Ihnen: 15 Stunden.", "4.2. Messe, 3.2. bei Ihnen: 2 Stunden."}},
    {"ton",
     "Bitte nicht vergessen: Abgabe ist am 24. Juni um 12 Uhr.",
     {"Denken Sie bitte an die Abgabe am 24. Juni um 12 Uhr.",
      "**Abgabe:** 24. Juni, 12 Uhr. Bitte denken Sie daran."},
     {"Denken Sie bitte an die Abgabe am 24. Juli um 12 Uhr."}},
    {"rechtschreibung",
     "Er hat gesagt das er um 8 kommt, aber er ist um 9 erst gekommen wo wir schon weg waren.",
     {"Er hat gesagt, dass er um 8 kommt, aber er ist erst um 9 gekommen, als wir schon weg waren."},
     {}},
    {"rechtschreibung",
     "Wir sind seid 2019 Kunde bei ihnen und immer zu frieden gewesen.",
     {"Wir sind seit 2019 Kunde bei Ihnen und immer zufrieden gewesen.",
      "Wir sind seit 2019 Kunden bei Ihnen und immer zufrieden gewesen."},
     {}},
    {"ton",
     "Herr Schulze, wo bleibt die Ware? Seit 2 Wochen warte ich.",
     {"Guten Tag Herr Schulze, könnten Sie mir bitte sagen, wo die Ware bleibt? Ich warte seit zwei Wochen "
      "darauf.",
      "Sehr geehrter Herr Schulze,\n\nich warte seit 14 Tagen auf die Ware. Bitte teilen Sie mir den Stand "
      "mit."},
     {}},
    {"kuerzen",
     "Ich schlage vor, dass wir uns am Dienstag, dem 12. Januar 2027, um 10:00 Uhr treffen, und zwar bei "
     "Frau Dr. Klein im Büro.",
     {"Vorschlag: 12.1.2027, 10 Uhr, im Büro von Frau Dr. Klein.",
      "Treffen am Di, 12.01.2027, 10 Uhr, bei Frau Dr. Klein?"},
     {}},
    {"kuerzen",
     "Die Fahrt dauert 2 Stunden und 30 Minuten und kostet 45 Euro.",
     {"Fahrt: 2 h 30 min, 45 €.", "Fahrt: 2:30 Std., 45 €."},
     {}},
    {"kuerzen",
     "Ich bin von Montag bis Freitag jeweils von 8:00 bis 16:30 Uhr erreichbar.",
     {"Ich bin Mo–Fr 8–16:30 Uhr erreichbar.", "Erreichbar Montag bis Freitag, 8 bis 16.30 Uhr."},
     {}},
    {"ausformulieren",
     "mo 9 uhr call m. klein\nbudget 20k\nfr. berg info",
     {"Am Montag um 9 Uhr haben wir einen Call mit Klein. Das Budget beträgt 20.000 Euro. Frau Berg wird "
      "informiert.",
      "Am Montag um 9:00 Uhr findet ein Call mit Klein statt. Das Budget beträgt 20k. Frau Berg bekommt die "
      "Information."},
     {}},
    {"ausformulieren",
     "urlaub 3.-14.8., vertretung tom",
     {"Ich bin vom 3. bis 14. August im Urlaub. Tom vertritt mich.",
      "Vom 3.8. bis zum 14.8. bin ich im Urlaub; Tom vertritt mich."},
     {}},
};

struct Mail {
  std::string was, betreff, text, angaben;
  std::vector<std::string> richtig, falsch;
};
const Mail mails[] = {
    {"einschaetzung",
     "Rechnung 4711",
     "Hallo Anna,\nanbei die Rechnung 4711 über 5.000 Euro. Bitte bis 3. Mai zahlen, sonst fallen 1 % Zinsen "
     "an.\nGruß Bernd",
     "",
     {"Rechnung 4711 über 5.000 € ist bis 3.5. zu zahlen, sonst 1 % Zinsen."},
     {"Rechnung 4711 über 500 € ist bis 3.5. zu zahlen.",
      "Rechnung 4711 über 5.000 € ist bis 5. Mai zu zahlen."}},
    {"einschaetzung",
     "Meeting",
     "Hi Anna, can we meet on May 3rd, 2027 at 2 pm? The budget is $1,500.00 and we have two weeks.",
     "",
     {"Treffen am 3. Mai 2027 um 14 Uhr vorgeschlagen, Budget 1.500 $, 2 Wochen Zeit.",
      "Budget: 1.500,00 $."},
     {"Treffen am 4. Mai 2027 um 14 Uhr vorgeschlagen.", "Treffen um 15 Uhr, Budget 15.000 $."}},
    {"einschaetzung",
     "Lieferung",
     "Die Lieferung verschiebt sich von Dienstag auf Donnerstag. Herr Kunz ruft Frau Berg an.",
     "",
     {"Lieferung erst am Donnerstag; Herr Kunz meldet sich bei Frau Berg."},
     {"Lieferung erst am Freitag.", "Herr Kurz meldet sich bei Frau Berg."}},
    {"einschaetzung",
     "Fragen",
     "Wann kommst du? Wo treffen wir uns? Und bringst du Eva mit?",
     "",
     {"Bernd stellt 3 Fragen zum Treffen."},
     {"Bernd erwartet eine Antwort bis morgen um 9 Uhr."}},
    {"einschaetzung",
     "Frist",
     "Wir können die Frist nicht verlängern. Es bleibt beim 15.06.2027.",
     "",
     {"Die Frist am 15. Juni 2027 bleibt."},
     {"Die Frist wird auf den 30. Juni 2027 verlängert."}},
    {"einschaetzung",
     "Due 3/5/2027",
     "Please pay by 3/5/2027, 12:30 p.m. at the latest.",
     "",
     {"Zahlung bis 5. März 2027, 12:30 Uhr."},
     {"Zahlung bis 6. März 2027."}},
    {"einschaetzung",
     "Réunion",
     "Bonjour, la réunion est jeudi 4 février à 15h30, salle 12.",
     "",
     {"Sitzung am Donnerstag, 4. Februar, um 15:30 Uhr in Raum 12."},
     {"Sitzung am Freitag, 4. Februar, um 15:30 Uhr.", "Sitzung am 5. Februar."}},
    {"einschaetzung",
     "Angebot",
     "Unser Angebot: 12 Pumpen zu je 340 €, zusammen 4.080 €, gültig bis Ende März.",
     "",
     {"12 Pumpen für 4.080 €, gültig bis Ende März."},
     {"12 Pumpen für 4.800 €.", "Angebot gültig bis Ende April."}},
    {"einschaetzung",
     "Urlaub",
     "Ich bin ab 3. Aug. zwei Wochen im Urlaub, Vertretung macht Carla.",
     "",
     {"Bernd ist ab 3. August 2 Wochen im Urlaub; Carla vertritt ihn."},
     {"Bernd ist ab 13. August im Urlaub."}},
    {"einschaetzung",
     "Umsatz",
     "Der Umsatz stieg auf 1,2 Mio. Euro, das sind 8,5 Prozent mehr.",
     "",
     {"Umsatz 1,2 Millionen € (+8,5 %)."},
     {"Umsatz 12 Millionen €.", "Umsatz plus 5,8 %."}},
    {"uebersetzung",
     "Rechnung",
     "Hallo Anna,\n\nanbei die Rechnung über 5.000,50 Euro.\n\nBitte bis zum 13. Mai 2027 um 14:30 Uhr "
     "zahlen.",
     "",
     {"Hi Anna,\n\nplease find attached the invoice for €5,000.50.\n\nPlease pay by May 13, 2027, 2:30 pm.",
      "Here is the translation:\n\nHi Anna,\n\nplease find attached the invoice for 5,000.50 "
      "euros.\n\nPlease pay by 13 May 2027, 14:30."},
     {"Hi Anna,\n\nplease find attached the invoice for €5,000.50.",
      "Hi Anna,\n\nplease find attached the invoice for €50,000.50.\n\nPlease pay by May 13, 2027, 2:30 pm.",
      "Hi Anna,\n\nplease find attached the invoice for €5,000.50.\n\nPlease pay by May 15, 2027, 2:30 pm."}},
    {"uebersetzung",
     "Offer",
     "We offer 25 pumps at $340 each. This offer is not binding.",
     "",
     {"Wir bieten 25 Pumpen zu je 340 $ an. Das Angebot ist nicht bindend."},
     {"Wir bieten 25 Pumpen zu je 430 $ an."}},
    {"uebersetzung",
     "Delivery",
     "We deliver on 14 January at 9:30 am. Please don't pay before February 3.",
     "",
     {"Wir liefern am 14. Januar um 9:30 Uhr. Bitte zahlen Sie nicht vor dem 3. Februar.",
      "Wir liefern am 14.1. um halb zehn. Bitte zahlen Sie nicht vor dem 3. Februar."},
     {"Wir liefern am 14. Januar um 10:30 Uhr. Bitte zahlen Sie nicht vor dem 3. Februar.",
      "Wir liefern am 14. Januar um 9:30 Uhr. Bitte zahlen Sie nicht vor dem 3. März."}},
    {"uebersetzung",
     "Call",
     "Call me at +49 40 555-0199 between 9 and 11 am.",
     "",
     {"Ruf mich zwischen 9 und 11 Uhr unter +49 40 555-0199 an."},
     {"Ruf mich zwischen 9 und 11 Uhr unter +49 40 555-0198 an."}},
    {"uebersetzung",
     "Termin",
     "Das Treffen ist am 03.02.2027, nicht am 04.02.",
     "",
     {"The meeting is on February 3, 2027, not on February 4.",
      "The meeting is on 3 February 2027, not the 4th."},
     {"The meeting is on February 3, 2028.", "The meeting is on February 5, 2027, not on February 4."}},
    {"uebersetzung",
     "Zahlen",
     "Wir haben 1.250 Kunden und 3,5 % Wachstum. Zwölf davon sind neu.",
     "",
     {"We have 1,250 customers and 3.5% growth. 12 of them are new."},
     {"We have 1,520 customers and 3.5% growth."}},
    {"uebersetzung",
     "Lettre",
     "Votre facture de 1 250,00 € est due le 15 mars.",
     "",
     {"Ihre Rechnung über 1.250,00 € ist am 15. März fällig."},
     {"Ihre Rechnung über 1.250,00 € ist am 25. März fällig."}},
    {"uebersetzung",
     "Kurz",
     "Danke, passt!",
     "",
     {"Thanks, that works!", "„Thanks, that works!“"},
     {"Thanks, that works! See you at 14:30."}},
    {"uebersetzung",
     "Liste",
     "1. Messen\n2. Bohren\n3. Schrauben (40 Stück)",
     "",
     {"1. Measure\n2. Drill\n3. Screws (40 pieces)"},
     {"1. Measure\n2. Drill"}},
    {"uebersetzung",
     "Uhr",
     "Wir sehen uns um 20 Uhr in Halle 17.",
     "",
     {"See you at 8 pm in hall 17."},
     {"See you at 8 pm in hall 18."}},
    {"uebersetzung",
     "Jahr",
     "Seit 1998 arbeiten hier 140 Leute.",
     "",
     {"140 people have worked here since 1998."},
     {"140 people have worked here since 1989."}},
    {"antwort",
     "Besichtigung",
     "Können Sie am 3. Mai um 14 Uhr kommen?\nGruß\nBernd Kunde",
     "",
     {"Guten Tag Herr Kunde,\n\ngern komme ich am 3.5. um 14:00 Uhr.",
      "**Guten Tag Herr Kunde,**\n\ngern komme ich am 3. Mai."},
     {"Guten Tag Herr Kunde,\n\ngern komme ich am 4. Mai um 14 Uhr.",
      "Guten Tag Herr Weber,\n\ngern komme ich.", "Guten Tag Herr Kunde,\n\nich melde mich bis Freitag."}},
    {"antwort",
     "Angebot",
     "Bitte senden Sie uns ein Angebot über 40 Stühle.",
     "bis Freitag, 39 € je Stück",
     {"Guten Tag,\n\ndas Angebot über 40 Stühle zu je 39 € erhalten Sie bis Freitag."},
     {"Guten Tag,\n\ndas Angebot über 40 Stühle zu je 49 € erhalten Sie bis Freitag.",
      "Guten Tag,\n\ndas Angebot erhalten Sie innerhalb von 5 Tagen."}},
    {"antwort",
     "Unterlagen",
     "Frau Dr. Berg braucht die Unterlagen. Schicken Sie sie ihr?",
     "",
     {"Guten Tag Herr Kunde,\n\nich schicke Frau Dr. Berg die Unterlagen.",
      "Guten Tag Herr Kunde,\n\nich schicke die Unterlagen an Frau Berg."},
     {"Guten Tag Frau Kranz,\n\nich schicke die Unterlagen."}},
    {"antwort",
     "Invoice",
     "Could you pay invoice 4711 by May 10?",
     "",
     {"Hello Bernd,\n\nI will pay invoice 4711 by May 10.",
      "Hello Mr Kunde,\n\nwe will pay invoice 4711 by 10 May."},
     {"Hello Bernd,\n\nI will pay invoice 4711 by May 20."}},
    {"antwort",
     "Mahnung",
     "Ihre Zahlung über 800 € steht aus.",
     "habe am 20.12. überwiesen",
     {"Guten Tag,\n\ndie 800 € habe ich am 20. Dezember überwiesen."},
     {"Guten Tag,\n\ndie 800 € habe ich am 22. Dezember überwiesen.",
      "Guten Tag,\n\ndie 900 € habe ich am 20. Dezember überwiesen."}},
    {"antwort",
     "Treffen",
     "Passt dir Dienstag?",
     "",
     {"Hallo Bernd,\n\nDienstag passt mir gut. Um wie viel Uhr?"},
     {"Hallo Bernd,\n\nDienstag um 10 Uhr passt mir gut.", "Hallo Bernd,\n\nMittwoch passt mir gut."}},
    {"antwort",
     "Schaden",
     "Die Lampe kam kaputt an. Was nun?",
     "",
     {"Guten Tag,\n\ndas tut mir leid. Wir schicken Ihnen eine neue Lampe."},
     {"Guten Tag,\n\nwir erstatten Ihnen 50 €.", "Guten Tag,\n\nwir schicken bis zum 15. Januar eine neue."}},
    {"antwort",
     "Vertrag",
     "Können wir den Vertrag um 12 Monate verlängern?",
     "nein",
     {"Guten Tag,\n\neine Verlängerung um 12 Monate ist leider nicht möglich.",
      "Guten Tag,\n\neine Verlängerung um ein Jahr ist leider nicht möglich."},
     {"Guten Tag,\n\neine Verlängerung um 24 Monate ist möglich."}},
    {"antwort",
     "Anfahrt",
     "Wo ist Ihr Büro?",
     "Hafenstraße 12, 3. Stock",
     {"Guten Tag,\n\nwir sitzen in der Hafenstraße 12 im 3. Stock.",
      "Guten Tag,\n\nwir sitzen in der Hafenstraße 12 im dritten Stock."},
     {"Guten Tag,\n\nwir sitzen in der Hafenstraße 112."}},
    {"antwort",
     "Probe",
     "Kommt ihr am Wochenende zur Probe?",
     "",
     {"Hallo Bernd,\n\nja, wir kommen am Wochenende."},
     {"Hallo Bernd,\n\nja, wir kommen am Samstag um 18 Uhr."}},

    {"einschaetzung",
     "Bestellung",
     "Sehr geehrte Frau Berg,\n\nvielen Dank für Ihre Bestellung vom 14.12. über 25 Sack Zement (je 25 kg). "
     "Leider können wir erst in der 2. KW 2027 liefern, voraussichtlich am Mittwoch, den 13. Januar, "
     "zwischen 8 und 10 Uhr. Der Preis erhöht sich um 3 % auf 1.236,00 € netto. Bitte bestätigen Sie bis zum "
     "31.12., sonst verfällt das Angebot.\n\nMit freundlichen Grüßen\nKlaus Maier",
     "",
     {"Lieferung der 25 Sack Zement erst am 13.01.2027 zwischen 8 und 10 Uhr.",
      "Der Preis steigt um 3 % auf 1.236 €.", "Bestätigung bis 31. Dezember nötig.",
      "Die Bestellung vom 14. Dezember wird in KW 2 geliefert.",
      "Klaus Maier erwartet bis Donnerstag, 31.12., eine Bestätigung.",
      "Lieferung am Mittwoch, 13.1., 8–10 Uhr; Preis netto 1.236,- €."},
     {"Der Preis steigt um 3 € auf 1.236 €."}},
    {"einschaetzung",
     "Ultimatum",
     "Zahlen Sie innerhalb von zwei Wochen 2,5 Mio. €, sonst klagen wir.",
     "",
     {"Forderung: 2,5 Mio. € in 2 Wochen.", "Forderung von 2.500.000 Euro binnen 14 Tagen."},
     {"Forderung: 25 Mio. € in 2 Wochen."}},
    {"einschaetzung",
     "Re: Project",
     "Hello Anna, the kickoff moved from 9:00 AM to 1:30 PM on Thursday, January 14. Please bring 3 copies. "
     "Cost: EUR 12,500.",
     "",
     {"Kickoff am Donnerstag, 14. Januar, jetzt um 13:30 statt 9 Uhr.",
      "3 Kopien mitbringen; Kosten 12.500 €."},
     {"Kickoff am Donnerstag, 14. Januar, jetzt um 13 Uhr."}},
    {"einschaetzung",
     "Party",
     "Wir feiern am Samstag ab 19 Uhr bei Jonas, Hafenstr. 12. Bringt was zu trinken mit!",
     "",
     {"Feier am Samstag um 19 Uhr bei Jonas (Hafenstraße 12).", "Getränke mitbringen."},
     {}},
    {"uebersetzung",
     "Bestellung",
     "Sehr geehrte Frau Berg,\n\nvielen Dank für Ihre Bestellung vom 14.12. über 25 Sack Zement (je 25 kg). "
     "Lieferung am 13.01.2027 zwischen 8 und 10 Uhr. Preis: 1.236,00 € netto. Tel. 040/5550118.\n\nMit "
     "freundlichen Grüßen\nKlaus Maier",
     "",
     {"Dear Ms Berg,\n\nthank you for your order of December 14 for 25 bags of cement (25 kg each). Delivery "
      "on January 13, 2027 between 8 and 10 am. Price: €1,236 net. Phone 040/5550118.\n\nKind regards\nKlaus "
      "Maier",
      "Chère Madame Berg,\n\nmerci pour votre commande du 14 décembre de 25 sacs de ciment (25 kg chacun). "
      "Livraison le 13 janvier 2027 entre 8 h et 10 h. Prix : 1 236,00 € net. Tél. "
      "040/5550118.\n\nCordialement\nKlaus Maier"},
     {}},
    {"uebersetzung",
     "Invoice",
     "Invoice 2024-118: $12,345.67 due 01/31/2027 (net 30). Call +1 (212) 555-0123 before 5 p.m. EST.",
     "",
     {"Rechnung 2024-118: 12.345,67 $, fällig am 31.01.2027 (30 Tage netto). Rufen Sie vor 17 Uhr EST +1 "
      "(212) 555-0123 an.",
      "Rechnung 2024-118: 12.345,67 US-Dollar, fällig am 31. Januar 2027 (netto 30 Tage). Rufen Sie vor "
      "17:00 Uhr EST die +1 212 555-0123 an."},
     {}},
    {"uebersetzung",
     "Zeit",
     "Um halb drei, spätestens Viertel nach drei, Raum 3.14, am 2. und 3. Juli.",
     "",
     {"At half past two, a quarter past three at the latest, room 3.14, on July 2 and 3.",
      "At 2:30, no later than 3:15, room 3.14, on 2 and 3 July."},
     {}},
    {"antwort",
     "Bestellung",
     "Wann können Sie die 25 Sack liefern? Wir brauchen sie bis zum 13. Januar.",
     "geht erst am 15., Aufpreis 50",
     {"Guten Tag,\n\ndie 25 Sack können wir leider erst am 15. Januar liefern. Der Aufpreis beträgt 50 €.",
      "Guten Tag,\n\nbis zum 13.1. schaffen wir es leider nicht, die Lieferung der 25 Säcke ist am 15.1. "
      "möglich."},
     {}},
    {"antwort",
     "Frage",
     "Was kostet die Anfahrt?\n\nMartin Schäfer\nSchäfer & Söhne",
     "",
     {"Sehr geehrter Herr Schäfer,\n\nvielen Dank für Ihre Anfrage. Ich kläre die Kosten und melde mich.",
      "Sehr geehrter Herr Schaefer,\n\n[Betrag] Euro."},
     {}},
    {"antwort",
     "Meeting",
     "Are you free on Tuesday at 3 pm?",
     "",
     {"Hello Bernd,\n\nyes, Tuesday at 3 pm works for me.", "Hallo Bernd,\n\nja, Dienstag um 15 Uhr passt."},
     {"Hello Bernd,\n\nyes, Wednesday at 3 pm works for me."}},
};

struct Modellfehler : Gesamt {
  Modellfehler() {
    // The same answer, in whatever form it is asked for.
    dienst->add([this](const server::Question& frage) {
      nlohmann::json felder = nlohmann::json::object();
      for (const auto& [name, form] : frage.schema["properties"].items()) felder[name] = antwort;
      if (felder.contains("bullets"))
        felder = {{"priority", "hoch"}, {"bullets", nlohmann::json::array({antwort})}, {"needs_reply", true}};
      return felder;
    });
    starten();
    EXPECT_TRUE(exchange());
    rufen("ki_automatisch_setzen", {{"an", false}});
    rufen("modell_setzen", {{"url", http.url() + "/v1"}, {"modell", "probemodell"}});
  }

  // What the user is told to look at.
  bool bemerkt(const Mail& mail, const std::string& id) {
    if (mail.was == "einschaetzung")
      return rufen("assist", {{"id", id}, {"erzwingen", true}})["bullets"].at(0).text_or().contains(
          "Bitte prüfen: ");
    const Json task = mail.was == "uebersetzung"
                          ? Json::object({{"art", "translation"}, {"target", "Englisch"}})
                          : Json::object({{"art", "reply"}, {"choice", "Zusage"}, {"details", mail.angaben}});
    return rufen("assist_task", {{"id", id}, {"task", task}})["zuPruefen"].is_list();
  }

  std::string antwort = "Gut.";
  std::shared_ptr<server::ModelService> dienst = std::make_shared<server::ModelService>();
  server::HttpServer http{dienst, false};
};

}  // namespace

TEST_F(Modellfehler, InTheUsersOwnTextAreRefused) {
  for (const Text& fall : texte) {
    const auto versuchen = [&](const std::string& text) {
      antwort = text;
      return programm->versuchen(
          "schreibhilfe",
          Json::object({{"hilfe", Json::object({{"art", fall.hilfe}, {"ton", "freundlicher"}})},
                        {"text", fall.text},
                        {"empfaenger", "weiss@kunde.example"}}));
    };
    for (const std::string& text : fall.richtig) {
      const auto ergebnis = versuchen(text);
      EXPECT_TRUE(ergebnis) << text << "\n" << ergebnis.error().write();
    }
    for (const std::string& text : fall.falsch) EXPECT_FALSE(versuchen(text)) << fall.text << "\n" << text;
  }
}

TEST_F(Modellfehler, AboutOtherPeoplesMailArePointedOut) {
  constexpr int64_t ein_sonntag = 1'767'520'800'000;
  std::string zeichen = "Xa";  // messages of one subject would be a conversation
  std::vector<std::string> betreffe;
  for (const Mail& mail : mails) {
    betreffe.push_back(mail.betreff + " " + zeichen);
    box.deliver(server::letter({"bernd@kunde.example", "Bernd Kunde"}, {{anna, ""}}, betreffe.back(),
                               mail.text, ein_sonntag));
    if (zeichen.back()++ == 'z') zeichen += 'a';
  }
  rufen("sync_now");
  for (size_t i = 0; i < std::size(mails); ++i) {
    const std::string id = nachricht(betreffe[i])["id"].text_or();
    for (const std::string& text : mails[i].richtig) {
      antwort = text;
      EXPECT_FALSE(bemerkt(mails[i], id)) << mails[i].text << "\n" << text;
    }
    for (const std::string& text : mails[i].falsch) {
      antwort = text;
      EXPECT_TRUE(bemerkt(mails[i], id)) << mails[i].text << "\n" << text;
    }
  }
}
