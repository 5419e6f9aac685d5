/*
 * Walks a configuration buffer once from front to back and spreads what it finds over the feature
 * settings and the engine's material slots. Parser takes a word as the tag, looks it up in
 * kConfigTags and lets ReadEntry read the fixed sequence of state, level, material, colours and
 * optional name; the table row decides which of these are stored and where. Nothing in the buffer
 * tells an entry's length, so the parts must be read in exactly this order, and a part that isn't
 * wanted must still be stepped over. Materials are built in a record of their own and swapped into
 * the slot once complete, so a damaged entry leaves the slot's old picture in place.
 */
#include "engine/config.h"

#include <algorithm>
#include <cstring>

#include "engine/config_tags.h"
#include "engine/context.h"
#include "platform/byte_reader.h"

namespace {

constexpr Result kBadArgument = -4;

class Reader : public ByteReader {
 public:
  using ByteReader::ByteReader;

  // Bytes, but steps over whole words only.
  const uint8_t* Words(int64_t count) {
    // The full count has to be there even though the step is shorter: for a plane of 90 bytes the
    // reader moves on by 88, but the caller copies 90.
    if (count > left()) return Bytes(count);
    return Bytes(count & ~int64_t{3});
  }
  // The zeros that fill up the last word may be missing at the buffer's end.
  void Pad(int64_t count) {
    // -count & 3 is the distance to the next multiple of four: 3 for a length of 5, 0 for 8.
    if (ok()) Bytes(std::min(left(), -count & 3));
  }
};

// A material while it is read; frees what it holds unless it is taken over.
class NewTemplate {
 public:
  explicit NewTemplate(TMemHandle memory) : memory_(memory) {}
  // After the swap in ReadMaterial the record holds the slot's former material, and this frees
  // that one instead. Copying is barred because two owners would free the same blocks.
  ~NewTemplate() { Nimbrel_FreeTemplate(memory_, &record); }
  NewTemplate(const NewTemplate&) = delete;
  NewTemplate& operator=(const NewTemplate&) = delete;

  MakeupTemplate record = {};

 private:
  TMemHandle memory_;
};

// Null when memory runs out. The callers don't treat that as damage: they go on reading, so that
// the entries behind this one are still found.
uint8_t* Copy(TMemHandle memory, const uint8_t* from, int64_t bytes) {
  auto* to = static_cast<uint8_t*>(TMemAlloc(memory, bytes));
  if (to != nullptr) std::memcpy(to, from, static_cast<size_t>(bytes));
  return to;
}

// What one entry says.
struct Entry {
  int64_t state = 0, level = 0;
  uint32_t colours[4] = {};
  int64_t colour_count = 0;
};

class Parser {
 public:
  Parser(EngineContext* engine, FeatureSettings* settings, const uint8_t* buffer, int64_t size)
      : engine_(*engine), settings_(settings), reader_(buffer, size) {}

  Result Run() {
    while (reader_.left() >= 4) {
      const uint32_t tag = reader_.Word();
      if (tag == kLabelTag) {
        if (!ReadLabel()) return kErrorBadConfigEntry;
        continue;
      }
      // A word that matches no row is passed over, and the next word is tried as a tag. The loop
      // doesn't stop at a match, so tags must be unique in the table: two rows with the same one
      // would both read an entry.
      for (const ConfigTag& row : kConfigTags)
        if (row.tag == tag && !ReadEntry(row)) {
          Nimbrel_Log("configuration: the entry with tag %u cannot be read", tag);
          return kErrorBadConfigEntry;
        }
    }
    // A label may leave the buffer's end off the word; a tag that was cut off is damage.
    while (reader_.left() > 0)
      if (*reader_.Bytes(1) != 0) return kErrorBadConfigEntry;
    return 0;
  }

 private:
  bool ReadLabel() {
    // Only the low byte counts, so a label has at most 255 bytes. Its text isn't padded: the next
    // tag is read from directly behind it.
    const int64_t length = reader_.Word() & 0xFF;
    const uint8_t* text = reader_.Bytes(length);
    if (text == nullptr) return false;
    const int64_t kept = std::min<int64_t>(length, sizeof engine_.config_label - 1);
    std::memcpy(engine_.config_label, text, static_cast<size_t>(kept));
    engine_.config_label[kept] = 0;
    Nimbrel_Log("configuration: %s", engine_.config_label);
    return true;
  }

  bool ReadEntry(const ConfigTag& row) {
    Entry entry;
    const uint32_t state = reader_.Word();
    // State words other than on and off are stored as 0. The level is signed and may be negative.
    entry.state = state == kStateOn || state == kStateOff ? state : 0;
    entry.level = static_cast<int32_t>(reader_.Word());
    if (!reader_.ok()) return false;
    // Stored before the material is read, so the level holds even if the picture cannot be used.
    StoreLevel(row, entry);

    MakeupTemplate* slot = row.slot != 0 ? &engine_.templates[row.slot] : nullptr;
    if (slot != nullptr) {
      if (!ReadMaterial(row, slot)) return false;
    } else {
      // The two words where an entry with a material has its number of points and its kind of
      // picture.
      reader_.Bytes(8);
    }
    const int64_t colours = reader_.Word();
    if (row.colours != ConfigColours::kNone) {
      const uint8_t* from = reader_.Bytes(colours * 4);
      if (from == nullptr) return false;
      // The reader has stepped over all colours given, but no more than four are kept; the rest of
      // entry.colours stays 0.
      entry.colour_count = std::min<int64_t>(colours, 4);
      std::memcpy(entry.colours, from, static_cast<size_t>(entry.colour_count) * 4);
      StoreColours(row, entry, colours);
    }
    if (reader_.Peek() == kNameMarker && !ReadName(slot)) return false;
    if (slot != nullptr) {
      // The slot may still hold a picture from an earlier buffer. As the settings were cleared at
      // the start, the pointer has to be set again even when this entry brought no new one.
      if (slot->image.format != 0) SetPointer(settings_, row.material, slot);
      Nimbrel_Log("configuration: tag %u, material of %d x %d pixels", row.tag, slot->image.width, slot->image.height);
    }
    return reader_.ok();
  }

  void StoreLevel(const ConfigTag& row, const Entry& entry) {
    if (row.has_state) StateOf(settings_, row.level) = entry.state;
    if (!row.has_level) return;
    // The lipstick value's row has no state of its own to store; its state word decides here
    // whether the value or 0 goes into the settings.
    const bool counts = row.tag != kLipstickValueTag || entry.state == kStateOn;
    const int faces = row.level.kind == FieldKind::kSingle ? 1 : 10;
    for (int face = 0; face < faces; ++face) SetValue(settings_, row.level, face, counts ? entry.level : 0);
  }

  void StoreColours(const ConfigTag& row, const Entry& entry, int64_t given) {
    if (row.colours == ConfigColours::kLayers) {
      const bool blush = row.colour == SETTINGS_FIELD(eBlush.colours);
      // Copies four colours whatever the number, so unused layers become 0. Blush and eye shadow
      // are the only layered features told apart here; another row with kLayers would need a
      // branch of its own.
      std::copy_n(entry.colours, 4, blush ? settings_->eBlush.colours : settings_->eEyeShadow.colours);
      (blush ? settings_->eBlush.colour_count : settings_->eEyeShadow.colour_count) = entry.colour_count;
    } else if (given == 1 || (row.colours == ConfigColours::kFaces && given > 0)) {
      const int faces = row.colours == ConfigColours::kFaces ? 10 : 1;
      for (int face = 0; face < faces; ++face) SetValue(settings_, row.colour, face, entry.colours[0]);
    }
  }

  // Reads key points and picture into a record of its own, which replaces the slot's when it has pixels.
  bool ReadMaterial(const ConfigTag& row, MakeupTemplate* slot) {
    NewTemplate made(engine_.mem_mgr);
    MakeupTemplate& record = made.record;
    bool memory = true;  // without it the entry is stepped over
    const int64_t points = reader_.Word();
    const uint8_t* from = reader_.Bytes(points * 8);
    if (from == nullptr) return false;
    if (points > 0) {
      // Eight bytes a point, two 32-bit coordinates. The record owns this copy, as the caller's
      // buffer may go away after parsing.
      record.points = reinterpret_cast<const int32_t(*)[2]>(Copy(engine_.mem_mgr, from, points * 8));
      record.point_count = points;
      memory = record.points != nullptr;
    }
    // 1 is a raw picture, 2 an encoded one; with another kind the format stays 0, and the points
    // just read are dropped with the record.
    const uint32_t kind = reader_.Word();
    if (kind == 1 && !ReadRaw(row, &record, &memory)) return false;
    if (kind == 2 && !ReadEncoded(row, &record)) return false;
    if (!reader_.ok()) return false;
    if (!memory) Nimbrel_Log("configuration: no memory for the material of tag %u", row.tag);
    const auto has_pixels = [](int32_t pitch) { return pitch > 0; };  // not where a picture couldn't be decoded
    const int32_t* const pitches = record.image.pitch;
    const bool whole = std::all_of(pitches, pitches + MaterialPlanes(record.image.format), has_pixels);
    if (record.image.format != 0 && memory && whole) {
      // Called while the slot still holds the old material, which the swap then hands to `made` to
      // be freed on return.
      DropFaceMakeup(&engine_);
      std::swap(*slot, record);
    }
    return true;
  }

  bool ReadRaw(const ConfigTag& row, MakeupTemplate* record, bool* memory) {
    record->image.format = reader_.Word();
    if (record->image.format == 0) return reader_.ok();
    record->image.width = static_cast<int32_t>(reader_.Word());
    record->image.height = static_cast<int32_t>(reader_.Word());
    if (record->image.width < 1 || record->image.height < 1) return false;
    for (int i = 0; i < MaterialPlanes(record->image.format); ++i) {
      const int64_t pitch = static_cast<int32_t>(reader_.Word());
      const int64_t bytes = pitch * record->image.height;
      // With a width of at least 1 this turns away zero and negative pitches, too. A colour plane
      // 10 pixels wide needs a pitch of 30 or more.
      if (pitch < MaterialRow(row, record->image.format, i, record->image.width)) return false;
      const uint8_t* from = reader_.Words(bytes);
      if (from == nullptr) return false;
      record->image.pitch[i] = static_cast<int32_t>(pitch);
      if (*memory) record->image.plane[i] = Copy(engine_.mem_mgr, from, bytes);
      *memory = *memory && record->image.plane[i] != nullptr;
    }
    return reader_.ok();
  }

  bool ReadEncoded(const ConfigTag& row, MakeupTemplate* record) {
    // Without a decoder the entry counts as damaged and parsing ends, whereas a picture that the
    // decoder rejects only leaves its plane empty.
    const NimbrelImageDecoder decode = row.tag == kLipstickTag ? nullptr : engine_.image_decoder;
    if (decode == nullptr) {
      Nimbrel_Log("configuration: no decoder for the picture of tag %u", row.tag);
      return false;
    }
    const int64_t blobs = reader_.Word();
    // The count comes from the buffer; the loop ends as soon as the reader fails, however large it
    // is. Pictures after the fourth are stepped over.
    for (int64_t i = 0; i < blobs && reader_.ok(); ++i) {
      const int64_t length = reader_.Word();
      const uint8_t* from = reader_.Bytes(length);
      reader_.Pad(length);
      if (from != nullptr && i < 4 && !Decode(decode, from, length, static_cast<int>(i), record)) return false;
    }
    return reader_.ok();
  }

  // False when the picture doesn't fit the ones before it; a picture that cannot be decoded leaves its plane empty.
  bool Decode(NimbrelImageDecoder decode, const uint8_t* from, int64_t length, int plane, MakeupTemplate* record) {
    // A copy, since unscrambling writes in place and the configuration buffer is const.
    MemBlock<uint8_t> blob(engine_.mem_mgr, length);
    if (!blob) return LogFailure("configuration: picture", kErrorNoMemory), true;
    std::memcpy(blob.get(), from, static_cast<size_t>(length));
    Unscramble(blob.get(), length);
    int64_t width = 0, height = 0, bits = 0;
    const int64_t result =
        decode(engine_.mem_mgr, blob.get(), length, &record->image.plane[plane], &width, &height, &bits);
    if (LogFailure("configuration: picture", result) != 0 || record->image.plane[plane] == nullptr) return true;
    // The limit on the width keeps the pitch of a 24-bit row, three bytes a pixel and filled up to
    // four, within 32 bits.
    if (width < 1 || height < 1 || width > INT32_MAX / 4 || height > INT32_MAX) return false;
    if (record->image.width == 0) {
      record->image.width = static_cast<int32_t>(width);
      record->image.height = static_cast<int32_t>(height);
    }
    if (width != record->image.width || height != record->image.height) return false;
    if (plane > 0 && (bits == 24 || record->image.format == kMaterialColour)) return false;  // colours are one plane
    // The format of grey materials carries the number of planes, so the last grey picture sets it:
    // plane 2 gives kMaterialGrey + 2, which MaterialPlanes reads as three. Other depths than 8
    // and 24 leave format and pitch alone.
    if (bits == 8) record->image.format = kMaterialGrey + static_cast<uint32_t>(plane);
    if (bits == 24) record->image.format = kMaterialColour;
    if (bits == 8 || bits == 24) record->image.pitch[plane] = static_cast<int32_t>(BK_Align4(width * bits / 8));
    return true;
  }

  // Pictures that begin with "Orb": three bytes dropped, the rest XORed, the first pairs of bytes exchanged.
  static void Unscramble(uint8_t* blob, int64_t length) {
    constexpr uint8_t kKey = 0x5A;
    constexpr int64_t kMostPairs = 512;
    if (length < 3 || std::memcmp(blob, "Orb", 3) != 0) return;
    // Works in place because the byte read lies three ahead of the one written. The last three
    // bytes of the blob stay as they were.
    for (int64_t k = 0; k + 3 < length; ++k) blob[k] = blob[k + 3] ^ kKey;
    // Must follow the XOR loop, as it exchanges bytes at their final places. A blob of 10 bytes
    // has 7 behind the mark: three pairs are exchanged, the seventh byte stays.
    for (int64_t j = 0; j < std::min((length - 3) / 2, kMostPairs); ++j) std::swap(blob[2 * j], blob[2 * j + 1]);
  }

  // Has to run after ReadMaterial: a new record arrives with an empty name, and the swap would
  // carry away one written earlier. An empty text leaves the slot's name as it is.
  bool ReadName(MakeupTemplate* slot) {
    reader_.Word();  // the marker
    const int64_t length = reader_.Word();
    const uint8_t* text = reader_.Bytes(length);
    if (text == nullptr) return false;
    reader_.Pad(length);
    if (slot == nullptr || length == 0) return true;
    const int64_t kept = std::min<int64_t>(length, sizeof slot->name - 1);
    std::memcpy(slot->name, text, static_cast<size_t>(kept));
    slot->name[kept] = 0;
    return true;
  }

  EngineContext& engine_;
  FeatureSettings* settings_;
  Reader reader_;
};

}  // namespace

// The settings point into the engine's templates, so the engine must outlive them. Settings filled
// by an earlier call point to the same slots and see the new materials, too.
Result Nimbrel_ParseConfig(EngineContext* engine, FeatureSettings* settings, const uint8_t* buffer, int64_t size) {
  Nimbrel_Log("configuration: %lld bytes", static_cast<long long>(size));
  if (engine == nullptr || settings == nullptr) return kBadArgument;
  if (buffer == nullptr || size <= 0) return kOk;
  *settings = {};
  settings->eRemoveShine.strength = kShineStrength;  // no entry brings it
  return Parser(engine, settings, buffer, size).Run();
}

// The text lies in the material itself, so parsing another buffer may change it.
const char* Nimbrel_GetTemplateName(const EngineContext*, const MakeupTemplate* material) {
  return material != nullptr ? material->name : nullptr;
}
