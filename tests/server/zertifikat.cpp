#include "server/zertifikat.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <filesystem>
#include <memory>
#include <stdexcept>

namespace server {
namespace {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;

void extension(X509* certificate, X509* issuer, int nid, const char* value) {
  X509V3_CTX context;
  X509V3_set_ctx_nodb(&context);
  X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
  X509_EXTENSION* made = X509V3_EXT_conf_nid(nullptr, &context, nid, value);
  if (!made) throw std::runtime_error("certificate extension");
  X509_add_ext(certificate, made, -1);
  X509_EXTENSION_free(made);
}

// Signed by the issuer, or by itself when there is none.
Certificate certificate(const char* name, EVP_PKEY* key, X509* issuer, EVP_PKEY* issuer_key,
                        int last_day = 30) {
  Certificate made(X509_new(), X509_free);
  X509_set_version(made.get(), 2);
  uint64_t serial = 0;
  RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial);
  ASN1_INTEGER_set_uint64(X509_get_serialNumber(made.get()), serial >> 1);
  X509_gmtime_adj(X509_getm_notBefore(made.get()), (last_day - 31) * 86400);
  X509_gmtime_adj(X509_getm_notAfter(made.get()), last_day * 86400);
  X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
  X509_set_issuer_name(made.get(), X509_get_subject_name(issuer ? issuer : made.get()));
  X509_set_pubkey(made.get(), key);
  if (issuer) {
    extension(made.get(), issuer, NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1");
    extension(made.get(), issuer, NID_ext_key_usage, "serverAuth");
  } else {
    extension(made.get(), made.get(), NID_basic_constraints, "critical,CA:TRUE");
    extension(made.get(), made.get(), NID_key_usage, "critical,keyCertSign,cRLSign");
    extension(made.get(), made.get(), NID_subject_key_identifier, "hash");
  }
  if (!X509_sign(made.get(), issuer ? issuer_key : key, EVP_sha256())) throw std::runtime_error("signing");
  return made;
}

template <class Write>
std::string pem(Write write) {
  std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_mem()), BIO_free);
  write(out.get());
  char* data = nullptr;
  const long size = BIO_get_mem_data(out.get(), &data);
  return std::string(data, size);
}

}  // namespace

const Authority& authority() {
  static const Authority made = [] {
    Key ca_key(EVP_EC_gen("P-256"), EVP_PKEY_free), key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    Certificate ca = certificate("Test authority", ca_key.get(), nullptr, nullptr);
    Certificate leaf = certificate("localhost", key.get(), ca.get(), ca_key.get());
    Certificate expired = certificate("localhost", key.get(), ca.get(), ca_key.get(), -1);
    return Authority{
        .ca_pem = pem([&](BIO* out) { PEM_write_bio_X509(out, ca.get()); }),
        .certificate_pem = pem([&](BIO* out) { PEM_write_bio_X509(out, leaf.get()); }),
        .expired_pem = pem([&](BIO* out) { PEM_write_bio_X509(out, expired.get()); }),
        .key_pem = pem([&](BIO* out) {
          PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
        }),
    };
  }();
  return made;
}

const std::string& ca_file() {
  static const struct File {
    std::string path = (std::filesystem::temp_directory_path() / "tamrek-ca-XXXXXX").string();
    File() {
      const int file = mkstemp(path.data());
      const std::string& text = authority().ca_pem;
      if (file < 0 || write(file, text.data(), text.size()) != static_cast<ssize_t>(text.size()))
        throw std::runtime_error("cannot write " + path);
      close(file);
    }
    ~File() { unlink(path.c_str()); }
  } file;
  return file.path;
}

}  // namespace server
