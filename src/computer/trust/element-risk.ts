/*
 * Judges a step on a control in another application by the control's role, states and labels.
 * First it throws for fields that hold secrets, whatever the action; only then are triggering
 * actions weighed against two sets of labels, phrases that are grave wherever they stand and words
 * that are grave only as the whole label. Both sets are compiled once, when the module loads.
 * Labels go through visible before they are compared, and known-apps.ts uses the same function for
 * names of applications, so a change to it shifts both.
 */
import { ComputerTrustError } from "./trust-error.ts";

/** What is known of a control in another application. */
export type ElementFacts = {
  role?: string;
  subrole?: string;
  states?: string[];
  name?: string;
  title?: string;
  value?: string;
  description?: string;
};

/**
 * Matches anywhere in the role, so "AXTextField" counts. Such a role is what lets a password-like
 * label make a field secret.
 */
const TEXT_INPUT_ROLE_RE = /textfield|textarea|edit|input|searchfield|combobox|document/i;
const PASSWORD_ROLE_RE = /password|securetext|axsecuretextfield/i;
/**
 * The first group stands between word borders: "pin code" matches and "spin code" doesn't. The
 * lookaheads spare words for encryption that begin like words for a password, so "암호" matches and
 * "암호화" doesn't.
 */
const PASSWORD_LABEL_RE =
  /\b(password|passcode|pin\s*code|one[- ]time\s*code|otp|2fa|verification\s*code|cvv|cvc|security\s*code|secret\s*key|private\s*key|api\s*key|recovery\s*phrase|seed\s*phrase)\b|密码|口令|验证码|动态码|安全码|私钥|助记词|密碼|驗證碼|動態碼|安全碼|私鑰|助記詞|パスワード|暗証番号|認証(?:コード|番号)|確認コード|セキュリティコード|秘密鍵|비밀번호|암호(?!화)|인증\s*번호|인증\s*코드|보안\s*코드|개인\s*키|contraseña|c[oó]digo de (?:verificaci[oó]n|confirmaci[oó]n|seguridad|un solo uso)|clave (?:privada|secreta)|frase de recuperaci[oó]n|passwort|kennwort|(?:bestätigungs|sicherheits)code|mot de passe|code de (?:vérification|sécurité)|\bsenha\b|código de (?:verificação|segurança)|codice di (?:verifica|sicurezza)|şifre(?!leme|li)|doğrulama kodu|пароль|код (?:подтверждения|безопасности)|كلمة (?:المرور|السر)|رمز (?:التحقق|الأمان)|סיסמ[הא]|קוד (?:אימות|אבטחה)|รหัส(?:ผ่าน|ยืนยัน|ลับ)|पासवर्ड|(?:सत्यापन|सुरक्षा) कोड/i;
/**
 * States are lowercased before the lookup, so an entry with a capital would never be found.
 */
const SECRET_STATES = new Set(["protected", "password", "secure"]);

/** The labels of controls whose press can't be taken back. */
const HIGH_STAKES_PHRASES = [
  "publish",
  "post now",
  "schedule post",
  "send (?:message|email|now|post|money|payment)",
  "submit (?:for )?review",
  "deploy",
  "make public",
  "pay",
  "place order",
  "complete purchase",
  "buy now",
  "checkout",
  "confirm (?:payment|order|purchase|transfer|delete)",
  "authorize payment",
  "subscribe",
  "wire transfer",
  "(?:delete|close) account",
  "empty trash",
  "erase disk",
  "format drive",
  "permanently delete",
  "factory reset",
  "publicar(?: ahora)?",
  "programar publicación",
  "enviar (?:mensaje|correo|ahora|publicación|dinero|pago)",
  "hacer público",
  "pagar",
  "(?:realizar|hacer|tramitar|finalizar|completar|confirmar) (?:el |la |mi |tu )?(?:pedido|pago|compra)",
  "comprar (?:ahora|ya)",
  "confirmar (?:la )?(?:transferencia|eliminación)",
  "autorizar (?:el )?pago",
  "suscribir(?:se|me)|suscríbete",
  "(?:eliminar|borrar|cerrar) (?:la |mi |tu )?cuenta",
  "vaciar (?:la )?papelera",
  "borrar (?:el )?disco",
  "(?:eliminar|borrar) (?:permanentemente|definitivamente)",
  "formatear (?:el )?(?:disco|unidad)|restablecer .{0,20}de fábrica",
  "bezahlen|überweisen|veröffentlichen|(?:jetzt|für .{1,12}) kaufen|jetzt posten|(?:zahlungspflichtig|kostenpflichtig) bestellen",
  "bestellung (?:aufgeben|abschicken|abschließen)|kauf abschließen|zahlung bestätigen|jetzt (?:abonnieren|zahlen)|zur kasse",
  "(?:nachricht|e-mail|geld) (?:ab)?senden|(?:festplatte|volume) löschen",
  "konto (?:löschen|schließen)|papierkorb (?:ent)?leeren|endgültig löschen",
  "publier|payer|acheter (?:maintenant|pour)|s['’]abonner|envoyer (?:(?:de )?l['’]argent|(?:le |un )?(?:message|e-mail))|vider la corbeille",
  "(?:passer|valider|confirmer) (?:la |ma |le )?(?:commande|paiement|achat|virement)",
  "supprimer (?:le |mon )?compte|supprimer définitivement|effacer le disque",
  "(?:comprar|postar|assinar|transferir) agora|(?:finalizar|confirmar|fazer) (?:a |o )?(?:compra|pedido|pagamento)|fazer (?:um )?pix|inscrever-se",
  "enviar (?:mensagem|dinheiro|pagamento)|esvaziar (?:a |o )?lix(?:eira|o)|apagar (?:o )?disco",
  "(?:excluir|eliminar|encerrar) (?:a |minha )?conta|excluir permanentemente",
  "pubblica (?:ora|(?:il )?(?:video|post))|paga (?:ora|con)|acquista ora|conferma (?:ordine|pagamento|acquisto)|svuota (?:il )?cestino",
  "elimina (?:l['’])?account|elimina definitivamente",
  "hemen (?:öde|al)|sat[ıi]n al|siparişi (?:tamamla|onayla)|ödeme(?:yi)? (?:yap|tamamla|onayla)|yay[ıi]nla",
  "hesabı sil|abone ol|çöp kutusunu boşalt|kalıcı olarak sil",
  "опубликовать|оплатить|купить (?:сейчас|за)|оформить заказ|подтвердить (?:заказ|оплату|перевод)",
  "(?:перевести|отправить) деньги|отправить (?:сообщение|письмо)|подтвердить плат[её]ж|подписаться",
  "удалить (?:аккаунт|уч[её]тную запись)|очистить корзину|удалить навсегда|стереть диск",
].map((phrase) => phrase.replaceAll(" ", String.raw`\s+`));
/**
 * Stands outside the word borders of the joined pattern, as Chinese writes words without spaces:
 * "点此立即支付" is found by "立即支付".
 */
const HIGH_STAKES_CHINESE =
  "立即发布|确认发布|定时发布|发表作品|确认发送|提交审核|公开分享|立即支付|确认付款|提交订单|立即购买|确认转账|立即订阅|注销账号|删除账号|清倒废纸篓|清空回收站|永久删除|抹掉磁盘";
/** As labels are compared: Thai then has "ำ" in two. */
const HIGH_STAKES_OTHERS = [
  "(?:注销|删除)[账帐][号户]|清空(?:废纸篓|垃圾箱)|格式化(?:磁盘|硬盘|驱动器)|恢复出厂|恢復原廠|格式化磁碟",
  "立即發[佈布]|確認發[佈布]|定時發[佈布]|發表作品|確認傳送|提交審[核查]|公開分享|立即(?:支付|付款|結帳|購買|訂閱)",
  "確認(?:付款|轉帳|購買|訂單)|(?:提交|送出)訂單|(?:註銷|刪除)帳[號戶]|(?:清空|清理)(?:垃圾桶|資源回收筒)|永久刪除|清除磁碟",
  "公開する|今すぐ(?:投稿|公開|送信|購入|買う|支払う)|投稿を予約|送金する|支払う|支払いを確定|(?:注文|購入)を確定|注文する|購入する|レジに進む|購入手続き|予約投稿",
  "アカウント[をの]?(?:削除|解約)|(?:ゴミ|ごみ)箱を空に|退会する|ディスクを(?:消去|フォーマット)|出荷時の|完全に削除|定期購入する",
  "게시하기|지금\\s*게시|게시\\s*예약(?!됨)|(?:송금|결제)하기|(?<!\\p{L})(?:송금|결제)(?= · |$)|주문하기|구매하기|(?:바로|지금)\\s*(?:구매|결제)|구독하기|계정을?\\s*(?:삭제|탈퇴)|회원\\s*탈퇴",
  "휴지통\\s*비우기|디스크\\s*지우기|영구\\s*삭제|영구적으로\\s*삭제|공장\\s*초기화|(?:메시지|메일|이메일)\\s*(?:보내기|전송)",
  "[发發](?:送|布)(?:消息|邮件|视频)|(?:傳送|寄出)(?:訊息|郵件)|發[佈布]影片|(?:メッセージ|メール)を送信|お?支払い(?:へ進む|を確認)|振込を実行",
  "(?:تأكيد|إتمام)\\s+(?:الطلب|الشراء|الدفع)|حذف\\s+الحساب|إفراغ\\s+(?:سلة|السلة)|مسح\\s+القرص|إرسال\\s+(?:رسالة|الرسالة|الأموال)",
  "(?:בצע|אשר|אישור)\\s+(?:הזמנה|תשלום)|מחי?קת?\\s+(?:את\\s+)?ה?חשבון|רוקן\\s|מחק\\s+(?:כונן|דיסק)|(?:שלח|שליחת)\\s+(?:הודעה|כסף)|העברת\\s+כסף",
  "ยืนยันการ(?:สั่งซื้อ|ชําระเงิน|โอน)|ลบบัญชี|(?:ล้าง|เท)ถังขยะ|ลบดิสก์|ส่งข้อความ|โอนเงิน",
  "(?:प्रकाशित|पोस्ट|भुगतान)\\s+करें|ऑर्डर\\s+(?:करें|दें)|अभी\\s+खरीदें|सदस्यता\\s+लें|(?:खाता|अकाउंट)\\s+(?:हटाए|मिटाए)|(?:ट्रैश|रद्दी)\\s+खाली|डिस्क\\s+मिटाए|(?:संदेश|मैसेज|पैसे)\\s+भेजें|भुगतान\\s+की\\s+पुष्टि",
].join("|");
/** "\b" takes "ı" and "ж" for the end of a word. */
const IN_WORD = String.raw`[\p{Script=Latin}\p{Script=Cyrillic}\d_]`;
/**
 * The borders hold for the phrases alone. They let "pay" match "Pay now" but not "Payment
 * methods", and keep "Satın alınanlar" from passing for "satın al". The u flag is needed for the
 * \p classes.
 */
const HIGH_STAKES_CONTROL_RE = new RegExp(
  `(?<!${IN_WORD})(?:${HIGH_STAKES_PHRASES.join("|")})(?!${IN_WORD})|${HIGH_STAKES_CHINESE}|${HIGH_STAKES_OTHERS}`,
  "iu",
);
/** Words that harmless labels hold too, as "发布时间" does. A sum may stand beside them. */
const HIGH_STAKES_WHOLE = [
  "(?:立即|确认|去)?(?:发布|发表|支付|付款|购买|结算|下单|转账|订阅)|立即投稿",
  "(?:立即|確認|前往)?(?:發[佈布]|發表|支付|付款|購買|結帳|下單|轉帳|訂閱)",
  "公開|投稿する|(?:購入|注文|決済)(?:する)?|お?支払い|送金|退会|チャンネル登録",
  "(?:게시|발행|주문|구매|구독|이체)(?:하기)?",
  "kaufen|abonnieren|acheter|commander|comprar|acquista|paga|pubblica|купить",
  "(?:انشر|نشر|ادفع|اشتر|اشتراك)(?:\\p{M}*\\s+الآن)?|الدفع\\s+الآن",
  "(?:פרסום|פרסם|שלם|קנה)(?:\\s+עכשיו)?|לתשלום|הרשמה\\s+כמינוי",
  "เผยแพร่|โพสต์(?:เลย|ตอนนี้)?|ชําระเงิน|จ่ายเงิน|สั่งซื้อ|ซื้อ(?:เลย|ตอนนี้)|ติดตาม",
].join("|");
/**
 * Takes whatever is no letter, and the letters that belong to a currency. "付款 NT$120" thus still
 * counts as the whole word "付款", while "发布时间" has two letters left over and fails.
 */
const SUM = String.raw`(?:[\P{L}元円원]|(?:NT|HK|US|R)\$)*`;
const HIGH_STAKES_LABEL_RE = new RegExp(`^${SUM}(?:${HIGH_STAKES_WHOLE})${SUM}$`, "iu");
const TRIGGERS = new Set([
  "click",
  "double_click",
  "right_click",
  "toggle",
  "check",
  "select",
  "press",
]);
/** What is longer is a text and no label. */
const MAX_LABEL = 120;
/**
 * Shortens only what is shown: a label of 100 characters is judged in full and displayed with its
 * first 80.
 */
const MAX_SHOWN = 80;

/** As the creator sees a name: sites and applications put characters into words that show nothing. */
export const visible = (label = "") =>
  label
    .normalize("NFKC")
    .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
    .trim();

type ElementRisk = { kind: "safe" } | { kind: "high_stakes"; actionLabel: string };

/** How grave a step on a control is. Fields for passwords and codes are refused, whatever the step. */
export function classifyElementRisk(
  element: ElementFacts | undefined,
  action: string,
): ElementRisk {
  if (!element) return { kind: "safe" };
  const { role, subrole, states = [] } = element;
  // The order must stay as in the destructuring below, which names the cleaned labels by position.
  // A missing one becomes an empty string.
  const labels = [element.name, element.title, element.value, element.description].map(visible);
  const [name, title, value, description] = labels;
  const roles = [role, subrole].filter(Boolean).join(" ").trim();
  // The value is left out, so a text field isn't refused because its content happens to mention a
  // password.
  const label = [name, title, description].filter(Boolean).join(" ").trim();
  // A role or a state is enough by itself; a label counts only along with a role for text input. A
  // button named "Forgot password" goes on to the next test, while a text field named
  // "Verification code" throws.
  const isSecret =
    PASSWORD_ROLE_RE.test(roles) ||
    states.some((state) => SECRET_STATES.has(state.toLowerCase())) ||
    (TEXT_INPUT_ROLE_RE.test(roles) && PASSWORD_LABEL_RE.test(label));
  if (isSecret) {
    // The message is built from label or role and not from value, which could be the secret
    // itself.
    throw new ComputerTrustError(
      "SENSITIVE_CREDENTIAL_FIELD",
      `Target control "${label || role || "password field"}" is a protected password or verification-code input. Ask the creator to enter credentials directly.`,
    );
  }
  // Has to follow the test for secrets, which holds for typing too. Typing into a field called
  // "Publish" sets nothing off and ends here.
  if (!TRIGGERS.has(action)) return { kind: "safe" };
  // Each label is measured alone and after cleaning, so a long description drops out while the
  // short name beside it is still judged.
  const short = labels.filter((one) => one && one.length <= MAX_LABEL);
  // The dot keeps neighbours apart: the name "Delete" and the title "account" don't become "delete
  // account". The Korean pattern for 송금 and 결제 looks for this very separator, so both must change
  // together.
  const all = short.join(" · ");
  // Phrases are sought in the joined text. The whole-label words are tried on one label at a time,
  // since their anchors would fail as soon as a second label is joined on.
  const isGrave =
    HIGH_STAKES_CONTROL_RE.test(all) || short.some((one) => HIGH_STAKES_LABEL_RE.test(one));
  if (!isGrave) return { kind: "safe" };
  return {
    kind: "high_stakes",
    actionLabel: (name || title || value || all).slice(0, MAX_SHOWN),
  };
}
