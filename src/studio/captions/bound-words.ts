/** The words of many languages that belong to a neighbour, so that captions don't break between them. */
const list = (words: string) => new Set(words.trim().split(/\s+/));

/** "Dr. Lee", "EE. UU." */
const TITLES = list("Mr Mrs Ms Dr Dra Prof Profa Sr Sra Srta St Av TP डॉ vs EE");
/** "ca. 10", "nº 12" */
const BEFORE_NUMBERS = list("ca No Nr Núm Vol n.º nº");
/** "200 ml", "7 AM" */
const UNITS = list(
  "g kg mg l ml cl m km cm mm min ms s h GB TB MB Hz kHz GHz fps px km/h am pm AM PM",
);
/** "3. Oktober", "im 2. Stock" */
const GERMAN_COUNTED = list(
  `Januar Februar März April Mai Juni Juli August September Oktober November Dezember
  Tag Woche Monat Jahr Jahrhundert Geburtstag Mal Versuch Teil Folge Staffel Kapitel Runde Platz Stock Klasse Liga`,
);
/** What no number counts: "iPhone 17 would", "3 a 1 el sábado". */
export const UNCOUNTED = list(
  "and at for in is of on or to was will would el en es la y e o em no na et est il und ist hat im um",
);
/** "두 잔", "안 나가서", "tháng 3" */
export const LEADING = list("한 두 세 네 몇 이번 다음 지난 안 못 tháng năm");
/** "最重要", "在上海", and several as in "都不认识" */
const CHINESE_LEADING = list(
  "最 很 太 更 也 就 都 还 還 又 再 才 不 没 沒 在 把 被 给 給 跟 和 从 從 对 對 会 會 要 能 让 讓",
);
/** "两厘米左右", "20 मिनट में", "video này", "하는 게", "만 원이" */
const TRAILING = list(
  `左右 以上 以下
  का की के को में पर से ने तक भी ही है हैं हूँ था थे थी रहा रहे रही सकता सकते सकती वाला वाले वाली
  này đó kia ấy nhé nha nhỉ ạ
  거 게 걸 건 수 수가 수는 수도 줄 데 때 때는 때가 만에 원 원이 원을 원에 원은 원도 원으로`,
);
/** So begin "쉬운 것은", "20분 정도", "하고 싶은" and "소개해 드리려고". */
const KOREAN_TRAILING =
  /^(?:것|만큼|정도|동안|때문|있|없|같은|같아|같습|싶|않|못하|드리|드릴|드려|주세|주시|주셔|줬|봤|보니|보려|보세|보시)/;
/** What the segmenter would take apart: "20 km/h", "คอมเมนต์". */
export const UNPARTED =
  "km/h|คอมเมนต์|โปรโมชั่น|คอนเทนต์|โปรเจ็ต์|ยูทูบ|ติ๊กต็อก|เฟซบุ๊ก|อินสตาแกรม|ช้อปปี้|ซับสไครบ์|เมื่อวาน|เตรียม";
/** Words that are written as two: "إن شاء الله", and the commonest of spoken Vietnamese. */
const WRITTEN_AS_TWO = new Set(
  `إن شاء, ما شاء, شاء الله,
anh em, áp dụng, âm nhạc, âm thanh, ăn uống, bà con, bác sĩ, bài hát, bài học, bạn bè, bản thân, bánh mì,
bao giờ, bao gồm, bao nhiêu, bảo vệ, bắt đầu, bây giờ, bên cạnh, bên ngoài, bên trong, bệnh viện, bí quyết,
bình luận, bình thường, bố mẹ, ba mẹ, bởi vì, buổi chiều, buổi sáng, buổi tối, buổi trưa, bữa ăn, cà phê,
các anh, các bạn, các chị, các em, cái gì, cảm giác, cảm nhận, cảm ơn, cảm thấy, cảm xúc, câu chuyện, câu hỏi,
cân nặng, cần thiết, chào mừng, chắc chắn, chắc là, chẳng hạn, chất lượng, chỉnh sửa, chia sẻ, cho nên,
chỗ này, chú ý, chủ đề, chủ nhật, chủ yếu, chúng em, chúng mình, chúng ta, chúng tôi, chuẩn bị, chụp ảnh,
chụp hình, chương trình, có lẽ, có thể, con đường, con gái, con người, con trai, cố gắng, công nghệ, công thức,
công ty, công việc, cơ bản, cơ hội, cơ thể, cuộc đời, cuộc sống, cuối cùng, cuối tuần, cửa hàng, dễ dàng,
dễ thương, du lịch, dữ liệu, dự án, đa số, đại học, đánh giá, đàn ông, đặc biệt, đăng ký, đăng kí, đất nước,
đầu tiên, đầu tư, đẹp trai, địa chỉ, địa điểm, địa phương, điện thoại, điện tử, điều này, đồ ăn, đồ uống,
đối với, đồng hồ, đồng ý, động vật, đột nhiên, đơn giản, đúng không, đường phố, em bé, gặp lại, gặp nhau,
gia đình, gia vị, giá cả, giá trị, giải pháp, giải quyết, giải thích, giải trí, giảm cân, giáo viên, giao hàng,
giống như, giới thiệu, giúp đỡ, hạnh phúc, hàng ngày, hằng ngày, hầu hết, hầu như, hấp dẫn, hẹn gặp, hiện nay,
hiện tại, hiệu quả, hình ảnh, hình như, hoàn thành, hoàn toàn, hoặc là, học sinh, học tập, hỗ trợ, hôm kia,
hôm nay, hôm qua, hôm trước, hồi đó, hồi hộp, hơn nữa, hướng dẫn, hy vọng, hi vọng, ít nhất, kể cả, kết hợp,
kết quả, kết thúc, khách hàng, khách sạn, khó khăn, không gian, không khí, không thể, khu vực, khuôn mặt,
khuyến mãi, kiểm tra, kiến thức, kinh doanh, kinh nghiệm, kinh tế, kỹ năng, kỹ thuật, làm việc, lần đầu,
lần này, liên hệ, liên lạc, liên quan, lo lắng, loại này, lúc đó, lúc nào, luôn luôn, lựa chọn, lý do, lí do,
màn hình, màu sắc, may mắn, máy ảnh, máy bay, máy lạnh, máy tính, mặc dù, miễn phí, món ăn, mong muốn,
mọi người, mọi thứ, môi trường, một chút, một ít, một số, một vài, mua sắm, mục tiêu, năm nay, năm ngoái,
ngày mai, ngày nay, ngày xưa, nghệ thuật, nghỉ ngơi, ngoài ra, nguyên liệu, nguyên nhân, người dân, người ta,
người yêu, nhà hàng, nhà nước, nhanh chóng, nhân viên, nhân vật, nhận được, nhận ra, nhất định, nhất là,
nhẹ nhàng, nhiệt độ, nhu cầu, như thế, như vậy, nhưng mà, những người, nói chung, nói chuyện, nổi tiếng,
nội dung, nước mắm, nước ngoài, ông bà, ông nội, ông ngoại, ở đây, ở đó, phát hiện, phát triển, phần mềm,
phía sau, phía trước, phòng ngủ, phong cách, phù hợp, phụ nữ, phức tạp, phương pháp, quá trình, quan tâm,
quan trọng, quảng cáo, quần áo, quê hương, quen thuộc, quyết định, rất là, rất nhiều, rõ ràng, sản phẩm,
sân bay, sau đó, sau khi, siêu thị, sinh nhật, sinh viên, so sánh, so với, sức khỏe, sức khoẻ, sử dụng,
sự thật, suy nghĩ, tại sao, tại vì, tạm biệt, tâm lý, tập luyện, tập trung, tất cả, tất nhiên, thắc mắc,
tham gia, thành công, thành phố, thanh niên, thành viên, thay đổi, thậm chí, thật ra, thật sự, thế giới,
thế này, thế nào, thị trường, thích hợp, thiên nhiên, thiết bị, thiết kế, thiếu niên, thỉnh thoảng, thoải mái,
thói quen, thông báo, thông minh, thông thường, thông tin, thời điểm, thời gian, thời tiết, thời trang, thú vị,
thực hiện, thực phẩm, thực ra, thực sự, thực tế, thức ăn, thường xuyên, tiền bạc, tiếng Anh, tiếng Việt,
tiếp theo, tiếp tục, tiết kiệm, tìm hiểu, tìm kiếm, tình cảm, tình hình, tình yêu, tinh thần, toàn bộ, tổ chức,
tối nay, tổng cộng, trải nghiệm, trái cây, trang điểm, trẻ con, trẻ em, trong khi, trò chơi, trò chuyện,
trung bình, trung tâm, truyền thống, trước đây, trước khi, trường học, trường hợp, trực tiếp, tụi em, tụi mình,
tuần sau, tuần trước, tuổi thơ, tuy nhiên, tuyệt đối, tuyệt vời, tư vấn, từ từ, tự nhiên, tự tin, tương lai,
tương tự, ứng dụng, vấn đề, văn hóa, văn hoá, vân vân, vì sao, vì thế, vì vậy, ví dụ, vợ chồng, vui vẻ, vừa rồi,
xã hội, xe hơi, xe máy, xem phim, xin chào, xin lỗi, xinh đẹp, xuất hiện, xung quanh, ý kiến, ý nghĩa, ý tưởng,
yêu cầu, yêu thích, Việt Nam, Hà Nội, Sài Gòn, Đà Nẵng, Đà Lạt, Nha Trang, Phú Quốc, Hàn Quốc, Nhật Bản,
Trung Quốc, Thái Lan, Hồ Chí, Chí Minh, gặp mặt, đặt hàng, đặt bàn, thư giãn, giấy tờ, đầy đủ, mô tả, đi chợ, lúc đầu`
    .toLowerCase()
    .split(/,\s+/),
);

export const isTrailing = (word: string) => TRAILING.has(word) || KOREAN_TRAILING.test(word);

export const isChineseLeading = (word: string) =>
  word !== "" && [...word].every((character) => CHINESE_LEADING.has(character));

/** Whether no caption parts two neighbours. */
export function areBound(left: string, right: string): boolean {
  const both = `${left} ${right}`;
  const next = right.replace(/\P{L}+$/u, "");
  const isMeasure = /\d$/.test(left) && (UNITS.has(next) || /^[ap]\./.test(right)); // "5 p. m."
  const isOneNumber = /\p{Sc} \d|\d \p{Sc}|\d\)? \d{2}/u.test(both); // "R$ 20", "10 €", "(555) 123-4567"
  const isOneWord = WRITTEN_AS_TWO.has(both.toLowerCase().replace(/^\P{L}+|\P{L}+$/gu, ""));
  return isMeasure || isOneNumber || isOneWord || isShortened(left, right, next);
}

/** Whether the dot after a word ends no sentence. */
function isShortened(left: string, right: string, next: string): boolean {
  if (/^\d{1,2}\.$/.test(left)) return /^\p{Ll}/u.test(next) || GERMAN_COUNTED.has(next);
  if (/^\d/.test(right)) return BEFORE_NUMBERS.has(left.replace(/^\P{L}+|\.$/gu, ""));
  const short = /^\P{L}*(\p{L}[\p{L}\p{M}]*)\.$/u.exec(left)?.[1] ?? "";
  // "J. K. Rowling", "p. m."
  return TITLES.has(short) || (short.length === 1 && /^(?:\p{Lu}|\p{L}\.)/u.test(right));
}
