/** The commonest words of spoken Vietnamese that are written as two, "hôm nay" and "tất cả". */
const WORDS = new Set(
  `anh em, áp dụng, âm nhạc, âm thanh, ăn uống, bà con, bác sĩ, bài hát, bài học, bạn bè, bản thân, bánh mì,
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

/** Of two words with a space between them. */
export const isVietnameseWord = (text: string) =>
  WORDS.has(text.toLowerCase().replace(/^[^\p{L}]+|[^\p{L}]+$/gu, ""));
