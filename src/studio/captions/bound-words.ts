/** The words of many languages that belong to a neighbour, so that captions don't break between them. */
const list = (words: string) => new Set(words.trim().split(/\s+/));

/** Their dot ends no sentence: "Dr. Lee", "EE. UU.", "ca. 10" */
const SHORTENED = list("Mr Mrs Ms Dr Dra Prof Profa Sr Sra St Av EE vs ca Nr");
/** Nor does that of a number before these: "3. Oktober", "im 2. Stock" */
const GERMAN_COUNTED = list(
  `Januar Februar März April Mai Juni Juli August September Oktober November Dezember
  Tag Woche Jahrhundert Geburtstag Mal Versuch Teil Folge Staffel Runde Platz Stock Klasse`,
);
/** Thai words that the segmenter would take apart. */
export const UNPARTED = "คอมเมนต์|โปรโมชั่น|คอนเทนต์|ยูทูบ|เฟซบุ๊ก|อินสตาแกรม|เมื่อวานนี้|เมื่อวาน|วันนี้|เตรียม";
/** Words that are written as two: "إن شاء الله", and the commonest of spoken Vietnamese. */
const WRITTEN_AS_TWO = new Set(
  `إن شاء, ما شاء, شاء الله, anh em, âm thanh, bác sĩ, bài hát, bạn bè, bản thân, bánh mì, bao giờ,
bao nhiêu, bắt đầu, bây giờ, bên cạnh, bên ngoài, bên trong, bình luận, bình thường, bố mẹ, bởi vì,
buổi chiều, buổi sáng, buổi tối, cà phê, các anh, các bạn, các chị, các em, cái gì, cảm giác, cảm ơn,
cảm thấy, câu chuyện, câu hỏi, chắc chắn, chất lượng, chia sẻ, chỉnh sửa, chúng ta, chúng tôi, chúng mình,
chuẩn bị, chương trình, có thể, công thức, công ty, công việc, cơ bản, cơ thể, cuộc sống, cuối cùng,
cuối tuần, cửa hàng, dễ dàng, du lịch, đặc biệt, đăng ký, đầu tiên, địa chỉ, điện thoại, đồ ăn, đơn giản,
em bé, gặp lại, gia đình, giá trị, giảm cân, giới thiệu, giúp đỡ, hạnh phúc, hẹn gặp, hiện tại, hiệu quả,
hình ảnh, hoàn toàn, học sinh, hôm nay, hôm qua, hướng dẫn, hy vọng, ít nhất, kết quả, kết thúc,
khách hàng, khách sạn, khó khăn, không thể, kiểm tra, kinh nghiệm, làm việc, liên hệ, lúc đó, màn hình,
màu sắc, máy ảnh, máy bay, máy tính, mặc dù, miễn phí, món ăn, mọi người, một chút, một số, mục tiêu,
ngày mai, nguyên liệu, người ta, nhà hàng, nhanh chóng, như thế, như vậy, những người, nổi tiếng,
nội dung, nước mắm, ở đây, phần mềm, phía sau, phía trước, phong cách, phù hợp, phụ nữ, phương pháp,
quan trọng, quần áo, quyết định, rất nhiều, rõ ràng, sản phẩm, sau đó, sau khi, siêu thị, so với,
sức khỏe, sử dụng, suy nghĩ, tại sao, tập luyện, tập trung, tất cả, thành công, thành phố, thay đổi,
thật sự, thế giới, thế nào, thiết kế, thoải mái, thông báo, thông tin, thời gian, thời tiết, thực hiện,
thực sự, thường xuyên, tiếp theo, tiếp tục, tiết kiệm, tìm hiểu, trải nghiệm, trái cây, trang điểm,
trẻ em, trong khi, trung tâm, trước đây, trước khi, trường hợp, tuần sau, tuần trước, tuy nhiên,
tuyệt vời, tự nhiên, tự tin, tương lai, ứng dụng, vấn đề, văn hóa, vì vậy, ví dụ, vui vẻ, xã hội, xe máy,
xin chào, xin lỗi, xung quanh, ý kiến, ý tưởng, yêu cầu, yêu thích`.split(/,\s+/),
);

/** Whether no caption parts two neighbours. */
export function areBound(left: string, right: string): boolean {
  const both = `${left} ${right}`;
  // "R$ 20", "10 €", "50만 원", "No. 1"
  const isOneNumber = /\p{Sc} \d|\d \p{Sc}|\d[천만억]* 원|\bNo\. \d/u.test(both);
  const isOneWord = WRITTEN_AS_TWO.has(both.toLowerCase().replace(/^\P{L}+|\P{L}+$/gu, ""));
  return isOneNumber || isOneWord || isShortened(left, right);
}

/** Whether the dot after a word ends no sentence. */
function isShortened(left: string, right: string): boolean {
  if (/^\d{1,2}\.$/.test(left)) return GERMAN_COUNTED.has(right.replace(/\P{L}+$/u, ""));
  const short = /^\P{L}*(\p{L}+)\.$/u.exec(left)?.[1] ?? "";
  // "J. K. Rowling", "p. m."
  return SHORTENED.has(short) || (short.length === 1 && /^(?:\p{Lu}|\p{L}\.)/u.test(right));
}
