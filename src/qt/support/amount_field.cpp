#include "qt/support/amount_field.h"

#include "qt/support/value_combo_box.h"
#include "qt/support/window_helpers.h"

#include <QAbstractSpinBox>
#include <QEvent>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QStyleOptionSpinBox>

#include <algorithm>
#include <optional>

namespace {

// Of a digit of any script, and of the Arabic decimal mark. All else stays as it is.
QChar InLatin(QChar character)
{
    constexpr QChar ARABIC_DECIMAL_MARK{0x066b};
    if (character == ARABIC_DECIMAL_MARK) return '.';
    return character.isDigit() ? QChar{'0' + character.digitValue()} : character;
}

} // namespace

// The number. Qt's spin boxes count in 32 bits, so this one reads and writes its text itself.
class AmountBox : public QAbstractSpinBox
{
    Q_OBJECT

public:
    explicit AmountBox(QWidget* parent);

    // Nothing when the text is no amount within the limits.
    std::optional<CAmount> Read(const QString& text) const;
    std::optional<CAmount> Read() const { return Read(Typed()); }
    void Write(CAmount amount);
    void SetUnit(QuorvaneUnit unit);
    void SetLimits(CAmount minimum, CAmount maximum);
    void SetAllowEmpty(bool allow);
    void SetStep(CAmount step) { m_step = step; }
    // Red, or not.
    void SetMark(bool valid);

    CAmount Minimum() const { return m_minimum; }
    CAmount Maximum() const { return m_maximum; }

    void stepBy(int steps) override;
    QValidator::State validate(QString& input, int& position) const override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

Q_SIGNALS:
    void amountChanged();

protected:
    StepEnabled stepEnabled() const override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    void TellChange();
    // text() shows line breaks as blanks, which may stand between digits.
    QString Typed() const { return lineEdit()->text(); }

    QuorvaneUnit m_unit{QuorvaneUnit::QUORV};
    CAmount m_minimum{0};
    CAmount m_maximum{QuorvaneUnits::MaxAmount()};
    CAmount m_step{100'000};
    bool m_allow_empty{true};
    bool m_typing{false};
    bool m_marked_valid{true};
    std::optional<CAmount> m_told{0};
};

AmountBox::AmountBox(QWidget* parent) : QAbstractSpinBox(parent)
{
    setAlignment(Qt::AlignRight);
    setMaximumWidth(240);
    connect(lineEdit(), &QLineEdit::textChanged, this, [this] {
        SetMark(true);
        TellChange();
    });
}

std::optional<CAmount> AmountBox::Read(const QString& text) const
{
    if (text.isEmpty()) return m_allow_empty ? std::optional<CAmount>{0} : std::nullopt;
    CAmount amount{0};
    if (!QuorvaneUnits::ParseAmount(m_unit, text, &amount)) return std::nullopt;
    if (amount < m_minimum || amount > m_maximum) return std::nullopt;
    return amount;
}

void AmountBox::Write(CAmount amount)
{
    lineEdit()->setText(
        QuorvaneUnits::FormatAmount(m_unit, amount, /*plus=*/false, QuorvaneUnits::GroupAlways));
}

void AmountBox::SetUnit(QuorvaneUnit unit)
{
    const std::optional<CAmount> amount = Read();
    m_unit = unit;
    if (amount && !Typed().isEmpty()) return Write(*amount);
    SetMark(Read().has_value());
    TellChange();
}

void AmountBox::SetLimits(CAmount minimum, CAmount maximum)
{
    m_minimum = minimum;
    m_maximum = maximum;
    TellChange();
}

void AmountBox::SetAllowEmpty(bool allow)
{
    m_allow_empty = allow;
    TellChange();
}

void AmountBox::SetMark(bool valid)
{
    if (valid == m_marked_valid) return;
    m_marked_valid = valid;
    update();
}

void AmountBox::TellChange()
{
    const std::optional<CAmount> amount = Read();
    if (amount == m_told) return;
    m_told = amount;
    Q_EMIT amountChanged();
}

void AmountBox::stepBy(int steps)
{
    const std::optional<CAmount> amount = Typed().isEmpty() ? 0 : Read();
    if (!amount) return;
    Write(std::clamp(*amount + steps * m_step, m_minimum, m_maximum));
    selectAll();
}

QAbstractSpinBox::StepEnabled AmountBox::stepEnabled() const
{
    const std::optional<CAmount> amount = Typed().isEmpty() ? 0 : Read();
    if (isReadOnly() || !amount) return StepNone;
    StepEnabled enabled = StepNone;
    if (*amount > m_minimum) enabled |= StepDownEnabled;
    if (*amount < m_maximum) enabled |= StepUpEnabled;
    return enabled;
}

// A style sheet with a border would take the arrows away.
void AmountBox::paintEvent(QPaintEvent* event)
{
    QAbstractSpinBox::paintEvent(event);
    if (m_marked_valid) return;
    QPainter painter{this};
    painter.setPen(QPen{QColor{0xff, 0x80, 0x80}, 3, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin});
    painter.drawRect(rect().adjusted(1, 1, -2, -2));
}

// Wrong text stays: people may still be typing, and what they pasted is theirs to correct.
QValidator::State AmountBox::validate(QString& input, int& position) const
{
    std::transform(input.begin(), input.end(), input.begin(), InLatin);
    if (!m_typing) {
        input = input.trimmed();
        position = std::min(position, input.size());
    }
    return Read(input) ? QValidator::Acceptable : QValidator::Intermediate;
}

QSize AmountBox::sizeHint() const
{
    const QString longest =
        QuorvaneUnits::FormatAmount(QuorvaneUnit::QUORV, m_maximum, false, QuorvaneUnits::GroupAlways);
    const QSize text{fontMetrics().horizontalAdvance(longest) + 10, lineEdit()->sizeHint().height()};
    QStyleOptionSpinBox option;
    initStyleOption(&option);
    return style()->sizeFromContents(QStyle::CT_SpinBox, &option, text, this).boundedTo(maximumSize());
}

void AmountBox::keyPressEvent(QKeyEvent* event)
{
    const QString key_text = event->text();
    const bool is_command = event->modifiers() & (Qt::ControlModifier | Qt::MetaModifier);
    if (isReadOnly() || is_command || key_text.isEmpty() || !key_text.front().isPrint()) {
        return QAbstractSpinBox::keyPressEvent(event);
    }

    const QChar typed = key_text == "," ? '.' : InLatin(key_text.front());
    const int position =
        lineEdit()->hasSelectedText() ? lineEdit()->selectionStart() : lineEdit()->cursorPosition();
    // Without a sign that parts them, the digits around it would be another amount: it stays, and is wrong.
    const bool parts_digits = position > 0 && (typed.isPunct() || typed.isSymbol());
    if (!typed.isDigit() && typed != ' ' && typed != '.' && !parts_digits) return;
    m_typing = true;
    lineEdit()->insert(typed);
    m_typing = false;
}

void AmountBox::focusInEvent(QFocusEvent* event)
{
    SetMark(true);
    QAbstractSpinBox::focusInEvent(event);
}

void AmountBox::focusOutEvent(QFocusEvent* event)
{
    QAbstractSpinBox::focusOutEvent(event);
    // A context menu will give the focus back.
    if (event->reason() == Qt::PopupFocusReason) return;
    if (Typed().isEmpty()) {
        if (!m_allow_empty) Write(m_minimum);
    } else if (const std::optional<CAmount> amount = Read()) {
        Write(*amount);
    } else {
        SetMark(false);
    }
}

QuorvaneAmountField::QuorvaneAmountField(QWidget* parent)
    : QWidget(parent), m_amount{new AmountBox(this)}, m_unit{new QValueComboBox(this)}
{
    m_unit->setModel(new QuorvaneUnits(this));
    m_unit->setRole(QuorvaneUnits::UnitIdRole);
    GUIUtil::LeaveWheelToPage(m_amount);
    GUIUtil::LeaveWheelToPage(m_unit);

    auto* layout = new QHBoxLayout(this);
    layout->addWidget(m_amount);
    layout->addWidget(m_unit);
    layout->addStretch(1);
    layout->setContentsMargins(0, 0, 0, 0);
    setFocusPolicy(Qt::TabFocus);
    setFocusProxy(m_amount);

    const auto take_unit = [this] {
        const auto unit = m_unit->value().value<QuorvaneUnit>();
        m_unit->setToolTip(QuorvaneUnits::Description(unit));
        m_amount->SetUnit(unit);
    };
    connect(m_unit, &QValueComboBox::valueChanged, this, take_unit);
    connect(m_amount, &AmountBox::amountChanged, this, &QuorvaneAmountField::valueChanged);
    take_unit();
}

CAmount QuorvaneAmountField::value(bool* valid) const
{
    const std::optional<CAmount> amount = m_amount->Read();
    if (valid) *valid = amount.has_value();
    return amount.value_or(0);
}

void QuorvaneAmountField::setValue(const CAmount& value)
{
    m_amount->Write(value);
    setValid(true);
}

void QuorvaneAmountField::clear() { m_amount->clear(); }

void QuorvaneAmountField::setMinimumValue(const CAmount& value)
{
    m_amount->SetLimits(value, m_amount->Maximum());
}

void QuorvaneAmountField::setMaximumValue(const CAmount& value)
{
    m_amount->SetLimits(m_amount->Minimum(), value);
}

void QuorvaneAmountField::setAllowEmpty(bool allow) { m_amount->SetAllowEmpty(allow); }

void QuorvaneAmountField::setSingleStep(const CAmount& step) { m_amount->SetStep(step); }

void QuorvaneAmountField::setReadOnly(bool read_only) { m_amount->setReadOnly(read_only); }

void QuorvaneAmountField::setEnabled(bool enabled)
{
    if (!enabled) setValid(true);
    QWidget::setEnabled(enabled);
}

void QuorvaneAmountField::setDisplayUnit(QuorvaneUnit unit) { m_unit->setValue(QVariant::fromValue(unit)); }

void QuorvaneAmountField::setValid(bool valid) { m_amount->SetMark(valid); }

bool QuorvaneAmountField::validate()
{
    const bool valid = m_amount->Read().has_value();
    setValid(valid);
    return valid;
}

QWidget* QuorvaneAmountField::setupTabChain(QWidget* previous)
{
    setTabOrder(previous, m_amount);
    setTabOrder(m_amount, m_unit);
    return m_unit;
}

#include "amount_field.moc"
